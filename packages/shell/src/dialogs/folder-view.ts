import { mkdir, readdir, rmdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join, parse, resolve } from "node:path";
import type { FileQuestion, FolderView } from "../page/dialog/questions.ts";

/** The picker's initial folder: the requested one, or its nearest existing ancestor. */
export async function startFolder(startPath: string | undefined, saving: boolean): Promise<string> {
  if (!startPath) return homedir();
  let folder = resolve(startPath);
  if (saving && !(await isFolder(folder))) folder = dirname(folder);
  while (!(await isFolder(folder)) && dirname(folder) !== folder) folder = dirname(folder);
  return folder;
}

/** Resolves to the topmost folder that had to be created; undefined if none was or could be. */
export function createMissingFolder(path: string): Promise<string | undefined> {
  return mkdir(path, { recursive: true }).catch(() => undefined);
}

/** Removes the folder and its parents up to `topmost`, but nothing that has content. */
export async function removeEmptyFolders(folder: string, topmost: string): Promise<void> {
  try {
    for (let path = folder; path.startsWith(topmost); path = dirname(path)) await rmdir(path);
  } catch {
    // The user has created something in this folder.
  }
}

/** Lists a folder for the picker: subfolders first, hidden entries omitted. */
export async function viewFolder(path: string, filter: string[]): Promise<FolderView> {
  const folder = resolve(path);
  const found = await readdir(folder, { withFileTypes: true });
  const entries = await Promise.all(
    found
      .filter(({ name }) => !name.startsWith("."))
      .map(async (entry) => {
        const entryPath = join(folder, entry.name);
        const isDirectory = entry.isSymbolicLink() ? await isFolder(entryPath) : entry.isDirectory();
        return { name: entry.name, path: entryPath, folder: isDirectory };
      }),
  );
  return {
    path: folder,
    parent: parse(folder).root === folder ? null : dirname(folder),
    entries: entries
      .filter((entry) => entry.folder || matches(entry.name, filter))
      .sort((a, b) => Number(b.folder) - Number(a.folder) || byName.compare(a.name, b.name)),
  };
}

export async function makeFolder(parent: string, name: string): Promise<string> {
  const path = join(parent, name);
  // Prevents path traversal: the new folder must be a direct child of `parent`.
  if (dirname(path) !== resolve(parent)) throw new Error(`"${name}" is not a valid folder name`);
  await mkdir(path);
  return path;
}

export async function isFolder(path: string): Promise<boolean> {
  return (await stat(path).catch(() => null))?.isDirectory() ?? false;
}

/** Appends the first filter's extension, unless the path already matches one of the filters. */
export function withExtension(path: string, filters: FileQuestion["filters"] = []): string {
  const [first] = filters;
  const wanted = first?.extensions[0];
  if (!wanted || wanted === "*") return path;
  return filters.some(({ extensions }) => matches(path, extensions)) ? path : `${path}.${wanted}`;
}

const byName = new Intl.Collator(undefined, { numeric: true });

function matches(name: string, extensions: string[]): boolean {
  if (!extensions.length || extensions.includes("*")) return true;
  return extensions.some((extension) => name.toLowerCase().endsWith(`.${extension.toLowerCase()}`));
}
