// The folders as a tree. The platform's list may contain loops, and folders whose parent was deleted.
import type { Folder, Notebook } from '../routes/index.ts';

const LONGEST_PATH = 20;

/** Moves folders that form a loop, or whose parent is missing, to the top level. */
export function asTree(folders: Folder[]): Folder[] {
  const byId = new Map(folders.map((folder) => [folder.id, folder]));
  function leadsBack(folder: Folder) {
    const passed = new Set<string>();
    for (let at = byId.get(folder.parent_id); at && !passed.has(at.id); at = byId.get(at.parent_id)) {
      if (at === folder) return true;
      passed.add(at.id);
    }
    return false;
  }
  return folders.map((folder) =>
    folder.parent_id && (!byId.has(folder.parent_id) || leadsBack(folder))
      ? { ...folder, parent_id: '' }
      : folder,
  );
}

/** The folders from the outermost one to the folder `id` itself, at most the 20 innermost. */
export function folderPath(tree: Folder[], id: string): Folder[] {
  const path: Folder[] = [];
  for (let at = find(tree, id); at && path.length < LONGEST_PATH; at = find(tree, at.parent_id))
    path.unshift(at);
  return path;
}

/** How many notebooks each folder holds, including those in its subfolders. */
export function countIn(tree: Folder[], notebooks: Notebook[]): Map<string, number> {
  const counts = new Map<string, number>();
  const parents = new Map(tree.map(({ id, parent_id }) => [id, parent_id]));
  for (const { folder_id } of notebooks)
    for (let at: string | undefined = folder_id; at; at = parents.get(at))
      counts.set(at, (counts.get(at) ?? 0) + 1);
  return counts;
}

/** All folders with their level, each followed by its subfolders. The folder `left` and its subfolders are left out. */
export function branches(
  tree: Folder[],
  left = '',
  parent = '',
  level = 1,
): { folder: Folder; level: number }[] {
  return tree
    .filter((folder) => folder.parent_id === parent && folder.id !== left)
    .flatMap((folder) => [{ folder, level }, ...branches(tree, left, folder.id, level + 1)]);
}

const find = (tree: Folder[], id: string) => tree.find((folder) => folder.id === id);
