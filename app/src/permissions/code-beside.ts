// Finds the code that a script may load. The script itself isn't read: such code is usually in or below its folder.
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, extname, join } from 'node:path';
import { isFolder } from '../foundation/file-errors.ts';
import { entriesOf } from '../foundation/folder-entries.ts';
import { isInside } from '../foundation/real-path.ts';

const CODE = /^\.([cm]?[jt]sx?|py|rb|pl|pm|php|lua|r|sh|bash|zsh|ps1|psm1|bat|cmd)$/i;
/** Shell scripts, and files without an ending, may run code in any language. */
const RUNS_ALL = /^(\.(sh|bash|zsh|ps1|bat|cmd))?$/i;
/** Folders that aren't searched, since agents can't write there without an approval. */
const GUARDED = /^(\..*|node_modules|site-packages|__pycache__)$/;
const MOST_FOLDERS = 500;
const MOST_FILES = 2000;

/**
 * Finds code files in the script's language, in its folder and the folders below, the nearest first. For a script right
 * in the home folder, only the files beside it.
 */
export function codeBeside(script: string): string[] {
  const ending = extname(script);
  if (!existsSync(script) || isFolder(script) || (ending && !CODE.test(ending))) return [];
  const top = dirname(script);
  const isKin = (name: string) => RUNS_ALL.test(ending) || languageOf(name) === languageOf(script);
  const found: string[] = [];
  const folders = [top];
  for (const folder of folders) {
    for (const entry of entriesOf(folder)) {
      const { name } = entry;
      if (!entry.isDirectory()) {
        if (CODE.test(extname(name)) && isKin(name)) found.push(join(folder, name));
      } else if (!GUARDED.test(name) && folders.length < MOST_FOLDERS && !isInside(homedir(), top)) {
        folders.push(join(folder, name));
      }
    }
    if (found.length > MOST_FILES) break;
  }
  return found;
}

/** The file ending. The same for all kinds of JavaScript and TypeScript, since their files can load each other. */
const languageOf = (name: string) =>
  extname(name)
    .toLowerCase()
    .replace(/^\.[cm]?[jt]sx?$/, '.js');
