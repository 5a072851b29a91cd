import type { PickerLabels } from "../page/dialog/questions.ts";

const ENGLISH: PickerLabels = {
  open: "Open",
  choose: "Choose folder",
  save: "Save",
  cancel: "Cancel",
  name: "Name",
  newFolder: "New folder",
  notOpened: "Could not open folder",
  notCreated: "Could not create folder",
  empty: "Nothing to choose here",
  replace: "Replace",
  exists: "exists already. Replace it?",
};

const TABLE: Record<string, PickerLabels> = {
  en: ENGLISH,
  de: {
    open: "Öffnen",
    choose: "Ordner wählen",
    save: "Speichern",
    cancel: "Abbrechen",
    name: "Name",
    newFolder: "Neuer Ordner",
    notOpened: "Der Ordner konnte nicht geöffnet werden",
    notCreated: "Der Ordner konnte nicht angelegt werden",
    empty: "Hier gibt es nichts zur Auswahl",
    replace: "Ersetzen",
    exists: "ist schon vorhanden. Ersetzen?",
  },
  es: {
    open: "Abrir",
    choose: "Elegir carpeta",
    save: "Guardar",
    cancel: "Cancelar",
    name: "Nombre",
    newFolder: "Nueva carpeta",
    notOpened: "No se pudo abrir la carpeta",
    notCreated: "No se pudo crear la carpeta",
    empty: "No hay nada que elegir aquí",
    replace: "Reemplazar",
    exists: "ya existe. ¿Reemplazarlo?",
  },
  it: {
    open: "Apri",
    choose: "Scegli cartella",
    save: "Salva",
    cancel: "Annulla",
    name: "Nome",
    newFolder: "Nuova cartella",
    notOpened: "Impossibile aprire la cartella",
    notCreated: "Impossibile creare la cartella",
    empty: "Qui non c'è nulla da scegliere",
    replace: "Sostituisci",
    exists: "esiste già. Sostituirlo?",
  },
  sk: {
    open: "Otvoriť",
    choose: "Vybrať priečinok",
    save: "Uložiť",
    cancel: "Zrušiť",
    name: "Názov",
    newFolder: "Nový priečinok",
    notOpened: "Priečinok sa nepodarilo otvoriť",
    notCreated: "Priečinok sa nepodarilo vytvoriť",
    empty: "Nie je tu nič na výber",
    replace: "Nahradiť",
    exists: "už existuje. Nahradiť?",
  },
};

export function labelsFor(language: string): PickerLabels {
  return TABLE[language.slice(0, 2).toLowerCase()] ?? ENGLISH;
}
