// Clinical terms and photo captions in five languages, shared by the report and the web application.
import type { SubmissionImage } from "./contract.ts";

const en = {
  capillaroscopy: "Capillaroscopy",
  patient: "Patient",
  project: "Project",
  folder: "Folder",
  description: "Description",
  date: "Created on",
  author: "Created by",
  photos: "Photos",
  imageWidth: "Image width",
  unknownFinger: "Unknown finger",
  sector: "Sector",
  wholeNail: "Whole nail",
  unknownSector: "Unknown sector",
  L2: "Left index finger",
  L3: "Left middle finger",
  L4: "Left ring finger",
  L5: "Left pinky finger",
  R2: "Right index finger",
  R3: "Right middle finger",
  R4: "Right ring finger",
  R5: "Right pinky finger",
};

const de: typeof en = {
  capillaroscopy: "Kapillaroskopie",
  patient: "Patient",
  project: "Projekt",
  folder: "Ordner",
  description: "Beschreibung",
  date: "Erstellt am",
  author: "Erstellt von",
  photos: "Fotos",
  imageWidth: "Bildbreite",
  unknownFinger: "Unbekannter Finger",
  sector: "Sektor",
  wholeNail: "Ganzer Nagel",
  unknownSector: "Unbekannter Sektor",
  L2: "Linker Zeigefinger",
  L3: "Linker Mittelfinger",
  L4: "Linker Ringfinger",
  L5: "Linker Kleinfinger",
  R2: "Rechter Zeigefinger",
  R3: "Rechter Mittelfinger",
  R4: "Rechter Ringfinger",
  R5: "Rechter Kleinfinger",
};

const es: typeof en = {
  capillaroscopy: "Capilaroscopia",
  patient: "Paciente",
  project: "Proyecto",
  folder: "Carpeta",
  description: "Descripción",
  date: "Creada el",
  author: "Creada por",
  photos: "Fotos",
  imageWidth: "Ancho de la imagen",
  unknownFinger: "Dedo desconocido",
  sector: "Sector",
  wholeNail: "Uña completa",
  unknownSector: "Sector desconocido",
  L2: "Índice izquierdo",
  L3: "Medio izquierdo",
  L4: "Anular izquierdo",
  L5: "Meñique izquierdo",
  R2: "Índice derecho",
  R3: "Medio derecho",
  R4: "Anular derecho",
  R5: "Meñique derecho",
};

const it: typeof en = {
  capillaroscopy: "Capillaroscopia",
  patient: "Paziente",
  project: "Progetto",
  folder: "Cartella",
  description: "Descrizione",
  date: "Creata il",
  author: "Creata da",
  photos: "Foto",
  imageWidth: "Larghezza dell’immagine",
  unknownFinger: "Dito sconosciuto",
  sector: "Settore",
  wholeNail: "Unghia intera",
  unknownSector: "Settore sconosciuto",
  L2: "Indice sinistro",
  L3: "Medio sinistro",
  L4: "Anulare sinistro",
  L5: "Mignolo sinistro",
  R2: "Indice destro",
  R3: "Medio destro",
  R4: "Anulare destro",
  R5: "Mignolo destro",
};

const sk: typeof en = {
  capillaroscopy: "Kapilaroskopia",
  patient: "Pacient",
  project: "Projekt",
  folder: "Priečinok",
  description: "Popis",
  date: "Vytvorené",
  author: "Autor",
  photos: "Fotografie",
  imageWidth: "Šírka snímky",
  unknownFinger: "Neznámy prst",
  sector: "Sektor",
  wholeNail: "Celý necht",
  unknownSector: "Neznámy sektor",
  L2: "Ľavý ukazovák",
  L3: "Ľavý prostredník",
  L4: "Ľavý prstenník",
  L5: "Ľavý malíček",
  R2: "Pravý ukazovák",
  R3: "Pravý prostredník",
  R4: "Pravý prstenník",
  R5: "Pravý malíček",
};

export const TERMS = { en, de, es, it, sk };
export type Language = keyof typeof TERMS;

/** Any language tag, such as "de-AT", as one of the supported languages. */
export function toLanguage(tag: string): Language {
  const language = tag.toLowerCase().split(/[-_]/)[0]!;
  return Object.hasOwn(TERMS, language) ? (language as Language) : "en";
}

export const FINGERS = ["L2", "L3", "L4", "L5", "R2", "R3", "R4", "R5"] as const;
const SECTORS = ["A", "B", "C", "D"] as const;

type Position = Pick<SubmissionImage, "imageType" | "quadrant">;

/** As on the hands themselves, the sectors run D to A on the left and A to D on the right. */
export const sectorsOf = (finger: string) => (finger.startsWith("L") ? SECTORS.toReversed() : SECTORS);

/** Whether both the finger and one of the four sectors are known. */
export const hasStandardPosition = ({ imageType, quadrant }: Position) =>
  FINGERS.some((finger) => finger === imageType) && SECTORS.some((sector) => sector === quadrant);

/** Sorts standard positions by finger and sector, followed by all others by finger. */
export function comparePositions(a: Position, b: Position): number {
  const rank = (order: readonly string[], code: string) =>
    order.includes(code) ? order.indexOf(code) : order.length;
  const sectors = sectorsOf(a.imageType);
  return (
    Number(hasStandardPosition(b)) - Number(hasStandardPosition(a)) ||
    rank(FINGERS, a.imageType) - rank(FINGERS, b.imageType) ||
    rank(sectors, a.quadrant) - rank(sectors, b.quadrant)
  );
}

/** A patient without a custom id is stored as "!12" and shown as "#12", as in the desktop program. */
export const describePatient = (id: string | null) => id?.replace(/^!(?=\d+$)/, "#") ?? null;

/** For example "Left index finger, Sector A". */
export function describePosition({ imageType, quadrant }: Position, language: Language): string {
  const terms = TERMS[language];
  const finger = FINGERS.find((code) => code === imageType);
  const otherSector = quadrant === "ABCD" ? terms.wholeNail : terms.unknownSector;
  const sector = SECTORS.some((code) => code === quadrant) ? `${terms.sector} ${quadrant}` : otherSector;
  return `${terms[finger ?? "unknownFinger"]}, ${sector}`;
}

/** For example "212.4x · Image width 1.85 mm". Holds only what the photo itself records. */
export function describeScale(
  { augments, measurementReference }: SubmissionImage,
  language: Language,
): string {
  const width = measurementReference.widthMillimeters;
  const number = (value: number, maximumFractionDigits: number) =>
    value.toLocaleString(language, { maximumFractionDigits, useGrouping: false });
  return [
    augments && `${number(augments, 1)}x`,
    width && `${TERMS[language].imageWidth} ${number(width, 2)} mm`,
  ]
    .filter(Boolean)
    .join(" · ");
}
