// The folders of the selected project: loading, drawing and choosing.
import type { CloudFolder, CloudFolderNode } from "../../shared/contract/index.ts";
import { dom } from "../core/dom.ts";
import { element } from "../core/element.ts";
import { unwrapResult } from "../core/errors.ts";
import { icon } from "../core/icon.ts";
import { state } from "../core/state.ts";
import { translate } from "../core/translate.ts";
import { refreshUploadAvailability } from "./controls.ts";
import {
  cloudFolderGeneration,
  dialogState,
  isDestinationLocked,
  selectedOrganizationId,
} from "./dialog-state.ts";
import {
  persistFolderSelection,
  persistProjectSelection,
  rememberedFolderId,
} from "./remembered-destination.ts";
import { setUploadIdleStatus, setUploadStatus, showUploadError, showUploadMetadataError } from "./status.ts";

interface Branch {
  folder: CloudFolder;
  children: Branch[];
}

let tree: Branch[] = [];
const folderTreeExpandedIds = new Set<string>();

/** Replaces a node without a folder, such as the project's root, by that node's children. */
function toBranches(nodes: readonly CloudFolderNode[] = []): Branch[] {
  return nodes.flatMap(({ folder, children }) =>
    folder?.id ? [{ folder, children: toBranches(children) }] : toBranches(children),
  );
}

/** The folder and its ancestors; empty when the tree does not hold the folder. */
function pathTo(folderId: string | null, branches = tree): Branch[] {
  for (const branch of branches) {
    const below = pathTo(folderId, branch.children);
    if (branch.folder.id === folderId || below.length > 0) return [branch, ...below];
  }
  return [];
}

function expand(branches: readonly Branch[]) {
  for (const { folder, children } of branches) if (children.length > 0) folderTreeExpandedIds.add(folder.id);
}

function caret(branch: Branch | null): HTMLButtonElement {
  const button = element("button", "folder-tree-caret");
  if (!branch?.children.length) {
    button.classList.add("leaf");
    return button;
  }
  const { id, name } = branch.folder;
  const expanded = folderTreeExpandedIds.has(id);
  button.dataset.key = `caret:${id}`;
  button.title = translate(expanded ? "folderCollapse" : "folderExpand");
  button.ariaLabel = `${button.title}: ${name || id}`;
  button.ariaExpanded = String(expanded);
  button.append(icon("#icon-chevron-right"));
  button.addEventListener("click", () => {
    if (!folderTreeExpandedIds.delete(id)) folderTreeExpandedIds.add(id);
    renderFolderTree();
  });
  return button;
}

function item(folder: CloudFolder | null): HTMLButtonElement {
  const id = folder?.id ?? null;
  const selected = id === state.cloud.selectedFolderId;
  const button = element("button", "folder-tree-item");
  button.dataset.key = `item:${id ?? ""}`;
  button.classList.toggle("selected", selected);
  button.ariaPressed = String(selected);
  if (folder) button.append(icon("#icon-folder"));
  button.append(element("span", "", folder ? folder.name || folder.id : translate("folderNoFolder")));
  button.addEventListener("click", () => void selectUploadFolder(id));
  return button;
}

/** A null branch is the "No folder" row. */
function rows(branch: Branch | null, level = 0): HTMLElement[] {
  const row = element("div", "folder-tree-row");
  row.style.setProperty("--level", String(level));
  row.append(caret(branch), item(branch?.folder ?? null));
  const children = branch && folderTreeExpandedIds.has(branch.folder.id) ? branch.children : [];
  return [row, ...children.flatMap((child) => rows(child, level + 1))];
}

function renderFolderTree() {
  const focusedKey = dom.folderTree.querySelector<HTMLElement>(":focus")?.dataset.key;
  dom.folderTree.replaceChildren(...[null, ...tree].flatMap((branch) => rows(branch)));
  if (focusedKey)
    dom.folderTree.querySelector<HTMLElement>(`[data-key="${CSS.escape(focusedKey)}"]`)?.focus();
}

function showFolder(folderId: string | null) {
  state.cloud.selectedFolderId = folderId;
  expand(pathTo(folderId));
  renderFolderTree();
  dom.folderTree.querySelector(".selected")?.scrollIntoView({ block: "nearest" });
}

/** The choice stays in the dialog even when it cannot be stored in the settings. */
export async function selectUploadFolder(folderId: string | null) {
  const isLate = cloudFolderGeneration.watch();
  showFolder(folderId);
  try {
    await persistFolderSelection(folderId);
  } catch (error) {
    if (!isLate() && state.cloud.selectedFolderId === folderId) showUploadError(error);
  }
}

export function clearFolderTree() {
  dialogState.cloudFoldersReady = false;
  state.cloud.selectedProjectId = null;
  state.cloud.selectedFolderId = null;
  tree = [];
  folderTreeExpandedIds.clear();
  dom.folderTree.replaceChildren();
}

function showLoadedTree(nodes: readonly CloudFolderNode[], preferredFolderId: string | null) {
  tree = toBranches(nodes);
  const path = pathTo(preferredFolderId);
  if (!path.some(({ children }) => children.length > 0)) expand(tree);
  showFolder(path.length > 0 ? preferredFolderId : null);
}

/** Loads and shows the folders of the selected project. Returns false when the load failed or was overtaken. */
export async function refreshFoldersForSelectedProject({ persistProject = false } = {}): Promise<boolean> {
  if (isDestinationLocked() || !dialogState.cloudMetadataReady) return false;
  const isLate = cloudFolderGeneration.begin();
  const projectId = dom.projectSelect.value || null;
  const previousFolderId = state.cloud.selectedProjectId === projectId ? state.cloud.selectedFolderId : null;
  clearFolderTree();
  state.cloud.selectedProjectId = projectId;
  dialogState.cloudFoldersLoading = true;
  refreshUploadAvailability();
  setUploadStatus(translate("loadingLabel"));
  try {
    if (persistProject) await persistProjectSelection(projectId);
    if (isLate()) return false;
    if (projectId) {
      const organizationId = selectedOrganizationId();
      const response = await OrbelleDesktopAPI.cloudFolders({ projectId, organizationId });
      if (isLate()) return false;
      const nodes = unwrapResult(response).tree;
      state.cloud.foldersByProject[projectId] = nodes;
      showLoadedTree(nodes, previousFolderId ?? rememberedFolderId(projectId));
    }
    dialogState.cloudFoldersReady = true;
    setUploadIdleStatus();
    return true;
  } catch (error) {
    if (!isLate()) showUploadMetadataError(error);
    return false;
  } finally {
    if (!isLate()) {
      dialogState.cloudFoldersLoading = false;
      refreshUploadAvailability();
    }
  }
}
