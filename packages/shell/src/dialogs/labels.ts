import type { PickerLabels } from "../page/dialog/questions.ts";

const ENGLISH: PickerLabels = {
  open: "Open",
  choose: "Choose folder",
  save: "Save",
  cancel: "Cancel",
  name: "Name",
  newFolder: "New folder",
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
    empty: "Nie je tu nič na výber",
    replace: "Nahradiť",
    exists: "už existuje. Nahradiť?",
  },
};

export function labelsFor(language: string): PickerLabels {
  return TABLE[language.slice(0, 2).toLowerCase()] ?? ENGLISH;
}
