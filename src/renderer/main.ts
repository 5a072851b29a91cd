/*
 * Loads the page's styles and starts the renderer.
 */
import "./styles/page.css";
import { start } from "./app/start.ts";

start();
