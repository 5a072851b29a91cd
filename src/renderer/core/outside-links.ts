import { translate } from "./translate.ts";

// Reserved ".example" hosts, so that no build contacts a domain that someone else could own.
const HOME_PAGE = "https://www.orbelle.example/";
const LEARNING_PAGES: Readonly<Record<string, string>> = {
  en: "https://www.orbelle.example/learning/",
  es: "https://es.orbelle.example/aprendizaje/",
  it: "https://it.orbelle.example/formazione/",
};

function openPage(address: string) {
  void OrbelleDesktopAPI.openExternalUrl({ url: `${address}?utm_source=orbelle-desktop` });
}

export const openHomePage = () => openPage(HOME_PAGE);

export const openLearningPage = (language: string) =>
  openPage(LEARNING_PAGES[language] ?? LEARNING_PAGES.en!);

export const openSupportMail = () =>
  void OrbelleDesktopAPI.openExternalUrl({ url: `mailto:${translate("technicalSupportEmail")}` });
