// The deployment's URLs. The defaults use reserved domains that do not resolve; a release replaces them.

export const DEPLOYMENT = {
  apiURL: "https://api.orbelle.example/api/",
  /** The product's website, which hosts the download page and the release list. */
  webSite: "https://www.orbelle.example",
  webApplicationURL: "https://app.orbelle.example/",
  auth0Domain: "login.orbelle.example",
  auth0ClientId: "VistrelDesktopClientPlaceholder0",
  /** The Sentry DSN. Without one, no error report is sent. */
  crashReportEndpoint: "",
  /** Where users find the Dino-Lite driver, and how to switch on .NET Framework 3.5, which it needs. */
  dinoLiteDownloadURL: "https://dino-lite.example/downloads",
  dotNet35GuideURL: "https://dotnet.example/install-3.5",
  supportAddress: "support@orbelle.example",
};
