import { dom } from "../core/dom.ts";
import { element } from "../core/element.ts";
import { unwrapResult } from "../core/errors.ts";
import { icon } from "../core/icon.ts";
import { isLocalRuntimeMode, translate } from "../core/translate.ts";
import type { TextKey } from "../i18n/tables.ts";
import { openDialog } from "./messages.ts";

interface LicenseEntry {
  titleKey: TextKey;
  descriptionKey: TextKey;
  files: readonly { labelKey: TextKey; path: string }[];
}

const LICENSE_ENTRIES: readonly LicenseEntry[] = [
  {
    titleKey: "licenseLibjpegTitle",
    descriptionKey: "licenseLibjpegDescription",
    files: [
      { labelKey: "licenseTextLabel", path: "./licenses/libjpeg-turbo/LICENSE.md" },
      { labelKey: "licenseNoticeLabel", path: "./licenses/libjpeg-turbo/NOTICE.md" },
      { labelKey: "licenseIjgReadmeLabel", path: "./licenses/libjpeg-turbo/README.ijg" },
    ],
  },
  {
    titleKey: "licenseDinoTitle",
    descriptionKey: "licenseDinoDescription",
    files: [{ labelKey: "licenseTextLabel", path: "./licenses/dino-lite/License.txt" }],
  },
  {
    titleKey: "licenseDependencyTitle",
    descriptionKey: "licenseDependencyDescription",
    files: [{ labelKey: "licenseNoticeLabel", path: "./licenses/DEPENDENCY-NOTICES.md" }],
  },
];

const LOCAL_POSTGRES_LICENSE_ENTRIES: readonly LicenseEntry[] = [
  {
    titleKey: "licensePostgresqlRuntimeTitle",
    descriptionKey: "licensePostgresqlRuntimeDescription",
    files: [
      { labelKey: "licenseServerLabel", path: "./licenses/postgresql/server_license.txt" },
      {
        labelKey: "licenseNoticeLabel",
        path: "./licenses/postgresql/commandlinetools_3rd_party_licenses.txt",
      },
    ],
  },
];

function loadLicenseFile(path: string): Promise<string | null> {
  return OrbelleDesktopAPI.readLicense({ path })
    .then((answer) => unwrapResult(answer).text)
    .catch(() => null);
}

/** Builds a collapsed section with the entry's notices, or null when none of its files is installed. */
async function createLicenseEntry(entry: LicenseEntry): Promise<HTMLElement | null> {
  const texts = await Promise.all(entry.files.map(({ path }) => loadLicenseFile(path)));
  if (texts.every((text) => text === null)) return null;
  const section = document.createElement("details");
  const summary = element("summary", "", translate(entry.titleKey));
  summary.prepend(icon("#icon-chevron-right"));
  section.append(summary, element("p", "", translate(entry.descriptionKey)));
  entry.files.forEach(({ labelKey }, index) => {
    const text = texts[index];
    if (text != null) section.append(element("h3", "", translate(labelKey)), element("pre", "", text));
  });
  return section;
}

async function showLicensesDialog() {
  if (dom.licensesDialog.open) return;
  dom.licensesList.replaceChildren();
  openDialog(dom.licensesDialog);
  const entries = [...LICENSE_ENTRIES, ...(isLocalRuntimeMode() ? LOCAL_POSTGRES_LICENSE_ENTRIES : [])];
  const sections = await Promise.all(entries.map(createLicenseEntry));
  // Replaced, not appended: the dialog may have been closed and opened again while the files were read.
  dom.licensesList.replaceChildren(...sections.filter((section) => section !== null));
}

export function registerLicensesDialogEvents() {
  dom.openLicensesButton.addEventListener("click", () => void showLicensesDialog());
  dom.licensesCloseButton.addEventListener("click", () => dom.licensesDialog.close());
}
