// Small folders for one test, written from a map of names and texts and read back as one.
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';

/**
 * Maps the names of files to their contents. Names have "/" between folders, and a name that ends with "/" is an empty
 * folder.
 */
export type FolderMap = Record<string, string | Uint8Array | { link: string }>;

/** The real path of a new folder, which is removed when the test ends. */
export function makeFolder(files: FolderMap = {}): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'zevovozo-folder-')));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
  return fillFolder(folder, files);
}

/** Writes the files into the folder, which may be missing so far. Returns the folder's path. */
export function fillFolder(folder: string, files: FolderMap): string {
  mkdirSync(folder, { recursive: true });
  for (const [name, content] of Object.entries(files)) {
    const path = join(folder, name);
    mkdirSync(dirname(path), { recursive: true });
    if (name.endsWith('/')) mkdirSync(path, { recursive: true });
    else if (typeof content === 'object' && 'link' in content) symlinkSync(content.link, path);
    else writeFileSync(path, content);
  }
  return folder;
}

/** Files as their texts, links as their targets. Empty folders are left out. */
export function readFolder(folder: string, prefix = ''): FolderMap {
  const files: FolderMap = {};
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const [path, name] = [join(folder, entry.name), prefix + entry.name];
    if (entry.isDirectory()) Object.assign(files, readFolder(path, `${name}/`));
    else files[name] = entry.isSymbolicLink() ? { link: readlinkSync(path) } : readFileSync(path, 'utf8');
  }
  return files;
}
