import "./styles/page.css";
import { connectElements } from "./app/dom.ts";
import { applyLanguageTexts } from "./i18n/apply.ts";

connectElements();
applyLanguageTexts();
