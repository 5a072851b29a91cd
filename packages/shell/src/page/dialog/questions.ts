// Types of the messages between the main process and a dialog's page.

export interface MessageQuestion {
  type?: "info" | "warning" | "error" | "question";
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultButton?: number;
  /** Index returned for Escape and for closing the window. Defaults to the last button. */
  cancelButton?: number;
}

export interface FileQuestion {
  title?: string;
  /** The initial folder or, when saving, a suggested file path. */
  startPath?: string;
  /** Label of the confirm button. */
  confirm?: string;
  /** Extensions without the dot; "*" for all. */
  filters?: { name: string; extensions: string[] }[];
}

export type Question =
  | { kind: "message"; box: MessageQuestion }
  | { kind: "open-file" | "open-folder" | "save-file"; picker: FileQuestion };

/** Everything that a dialog's page needs to render. */
export interface DialogContent {
  question: Question;
  title: string;
  /** A data URL, or an empty string. */
  icon: string;
  labels: PickerLabels;
  /** The application font as data URLs. A weight can be split into several subset files. */
  font: { weight: string; source: string }[];
}

/** A button index, a path, or null if the dialog was dismissed. */
export type Answer = number | string | null;

/** The file picker's built-in labels. The caller supplies all other dialog text. */
export interface PickerLabels {
  open: string;
  choose: string;
  save: string;
  cancel: string;
  name: string;
  newFolder: string;
  notOpened: string;
  notCreated: string;
  notSaved: string;
  empty: string;
  replace: string;
  /** The overwrite prompt, shown after the file name. */
  exists: string;
}

export interface FolderView {
  path: string;
  /** Null at the file system root. */
  parent: string | null;
  entries: { name: string; path: string; folder: boolean }[];
}
