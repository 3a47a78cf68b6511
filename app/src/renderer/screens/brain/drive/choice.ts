// The files chosen for one import, in the order of choosing. A whole folder can be added at once.
import type { DriveItem, DriveListing, DrivePage } from '../routes/index.ts';

const DEEPEST = 5;
/** Adding a folder stops at this many files, even if an import may hold more. */
const MOST_FROM_FOLDERS = 1000;
const PAGE = 100;

export function driveChoice(most: number) {
  const chosen = new Map<string, string>();
  const isFull = () => chosen.size >= most;

  function add({ id, name }: Pick<DriveItem, 'id' | 'name'>) {
    if (!chosen.has(id) && isFull()) return false;
    chosen.set(id, name);
    return true;
  }

  /**
   * Adds the importable files of a folder and its subfolders, five levels deep. False if there are more than can be
   * chosen.
   */
  async function addFolder(folder: string, list: (wanted: DriveListing) => Promise<DrivePage>) {
    const entered = new Set<string>();
    let isAll = true;
    async function walk(folder: string, depth: number) {
      if (chosen.size >= Math.min(most, MOST_FROM_FOLDERS)) isAll = false;
      if (depth > DEEPEST || entered.has(folder) || !isAll) return;
      entered.add(folder);
      const pages = new Set<string>();
      // stop when a page leads back to an earlier one
      for (let page = ''; !pages.has(page);) {
        pages.add(page);
        const { files, next } = await list({ folder, page, size: PAGE });
        for (const item of files) {
          if (item.is_folder) await walk(item.id, depth + 1);
          else if (item.can_import && !add(item)) isAll = false;
          if (!isAll) return;
        }
        page = next;
      }
    }
    await walk(folder, 0);
    return isAll;
  }

  return {
    add,
    remove: (id: string) => void chosen.delete(id),
    has: (id: string) => chosen.has(id),
    ids: () => [...chosen.keys()],
    lastName: () => [...chosen.values()].at(-1) ?? '',
    addFolder,
  };
}
