// The addresses of the deployment. These names are reserved and answer nowhere: a build puts its own here.

export const DEPLOYMENT = {
  apiURL: "https://api.orbelle.example/api/",
  /** The makers' web site; the program's download page and its list of releases lie there. */
  webSite: "https://www.orbelle.example",
  webApplicationURL: "https://app.orbelle.example/",
  auth0Domain: "login.orbelle.example",
  auth0ClientId: "VistrelDesktopClientPlaceholder0",
  /** The project address of the error-tracking service. Without one, no report leaves the computer. */
  crashReportEndpoint: "",
  /** Where users find the Dino-Lite driver, and how to switch on .NET Framework 3.5, which it needs. */
  dinoLiteDownloadURL: "https://dino-lite.example/downloads",
  dotNet35GuideURL: "https://dotnet.example/install-3.5",
  supportAddress: "support@orbelle.example",
};
