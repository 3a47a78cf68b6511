// Reads the files of a drop, including those in dropped folders.
import { isSkipped } from './file-rules.ts';

const MOST = 3000;
const DEEPEST = 8;

export interface GivenFiles {
  files: File[];
  unreadable: number;
}

/** Call this inside the drop event: afterwards the browser no longer gives access to the entries. */
export function droppedFiles(drop: DataTransfer): Promise<GivenFiles> {
  const entries = [...drop.items].map((item) => item.webkitGetAsEntry()).filter((entry) => entry !== null);
  if (entries.some((entry) => entry.isDirectory)) return filesBelow(entries);
  return Promise.resolve({ files: [...drop.files], unreadable: 0 });
}

export async function filesBelow(entries: FileSystemEntry[]): Promise<GivenFiles> {
  const found: GivenFiles = { files: [], unreadable: 0 };

  async function walk(entry: FileSystemEntry, path: string, depth: number) {
    if (found.files.length >= MOST || depth > DEEPEST || isSkipped(path)) return;
    try {
      if (entry.isFile) return void found.files.push(await fileOf(entry as FileSystemFileEntry));
      for (const child of await childrenOf(entry as FileSystemDirectoryEntry))
        await walk(child, `${path}/${child.name}`, depth + 1);
    } catch {
      found.unreadable++;
    }
  }

  for (const entry of entries) await walk(entry, entry.name, 0);
  return found;
}

const fileOf = (entry: FileSystemFileEntry) => new Promise<File>((done, fail) => entry.file(done, fail));

async function childrenOf(folder: FileSystemDirectoryEntry) {
  const reader = folder.createReader();
  const all: FileSystemEntry[] = [];
  for (;;) {
    // the browser returns the entries in batches; an empty batch means that there are no more
    const some = await new Promise<FileSystemEntry[]>((done, fail) => reader.readEntries(done, fail));
    if (!some.length) return all;
    all.push(...some);
  }
}
