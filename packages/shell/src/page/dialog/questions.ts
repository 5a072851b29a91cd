// What the main process asks a dialog's page, and what that page asks back.

export interface MessageQuestion {
  type?: "info" | "warning" | "error" | "question";
  title?: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultButton?: number;
  /** What Escape and closing the box answer. Without it, the last button. */
  cancelButton?: number;
}

export interface FileQuestion {
  title?: string;
  /** A folder to start in, or for saving a whole path to suggest. */
  startPath?: string;
  /** The word on the button that agrees. */
  confirm?: string;
  /** Extensions without the dot; "*" for all. */
  filters?: { name: string; extensions: string[] }[];
}

export type Question =
  | { kind: "message"; box: MessageQuestion }
  | { kind: "open-file" | "open-folder" | "save-file"; picker: FileQuestion };

/** All that a dialog's page is told. */
export interface Asked {
  question: Question;
  title: string;
  /** A data address, or nothing. */
  icon: string;
  words: Words;
  /** The program's own font, as data addresses; each weight in files that complement each other. */
  font: { weight: string; source: string }[];
}

/** The index of a button, a path, or null for a question that was closed. */
export type Answer = number | string | null;

/** What a file picker says by itself; everything else in a dialog is the program's own text. */
export interface Words {
  open: string;
  choose: string;
  save: string;
  cancel: string;
  name: string;
  newFolder: string;
  empty: string;
  replace: string;
  /** Asked with the name of the file before it. */
  exists: string;
}

export interface FolderView {
  path: string;
  /** Null at the top of a disk. */
  parent: string | null;
  entries: { name: string; path: string; folder: boolean }[];
}
