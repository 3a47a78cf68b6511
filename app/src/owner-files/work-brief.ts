/**
 * A short description of a conversation's folder, sent with every message. Contains no text of files for which the
 * agent would need permission.
 */
import { existsSync, type Dirent } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { pathBelow, realPath } from '../foundation/real-path.ts';
import { loadText, MAX_TEXT_BYTES, type TextFile } from '../foundation/text-file.ts';
import { decide } from '../permissions/decision.ts';
import { cut } from '../shared/cut.ts';
import { inTurn, placeOf, workingFolder, type Whose } from './place-record.ts';

/** Where agents keep what they learned about a folder, for the next conversation. */
export const NOTES = '.zevovozo/notes.md';

const UNLISTED = ['.git', '.zevovozo'];
const GUIDES = ['AGENTS.md', 'CLAUDE.md', 'README.md', 'README.txt'];
const MOST = { entries: 80, notes: 6000, guide: 3000 };

const NOT_LOOKED_INTO = new Set(['node_modules', 'dist', 'build', '__pycache__', 'venv']);
const LOOK = { files: 60, waitingFolders: 60, depth: 4 };
const TEXTS = { count: 14, bytesEach: 12_000, lengthEach: 4000, lengthInAll: 14_000 };
const TEXT_NAME =
  /\.(txt|md|csv|tsv|json|html?|css|js|mjs|tsx?|jsx|py|ya?ml|xml|ini|toml|srt|vtt|sql|sh|ps1|bat)$/i;

/** What the platform is told about a conversation's folder and files. Fields that don't apply are left out. */
export interface WorkBrief {
  /** The folder's path; empty when only files were picked. */
  path: string;
  missing?: true;
  files?: { path: string; missing: boolean }[];
  /** The first names at the top of the folder, which has `total` of them. A folder's name ends in "/". */
  entries?: string[];
  total?: number;
  git?: boolean;
  notes_path?: string;
  notes?: string;
  guide?: string;
  guide_text?: string;
  /** `inside` and `texts` exist only for a small folder: the files in its subfolders, and its short texts. */
  inside?: string[];
  texts?: { path: string; text: string }[];
  copy_of?: string;
}

/** Reads a file in the folder. Undefined if it isn't text, is too large, or may not be read without asking. */
type ReadText = (rel: string, mostBytes?: number) => Promise<TextFile | undefined>;

/** Describes the conversation's folder; null if none is picked. Waits while a private copy is made or closed. */
export async function brief(whose: Whose): Promise<WorkBrief | null> {
  const place = await inTurn(whose, () => placeOf(whose));
  if (!place) return null;
  const path = workingFolder(place);
  const files = place.files.map((file) => ({ path: file, missing: !existsSync(file) }));
  const picked = files.length ? { files } : {};
  if (!path) return { path, ...picked };
  const top = await listed(path).catch(() => undefined);
  if (!top) return { path, missing: true, ...picked };

  const read = readerFor(whose.agent, path);
  const names = foldersFirst(top.filter(({ name }) => !UNLISTED.includes(name)));
  const guide = guideAmong(top);
  const found = await smallFolderFiles(path);
  return {
    path,
    ...picked,
    entries: names.slice(0, MOST.entries),
    total: names.length,
    git: top.some(({ name }) => name === '.git'),
    notes_path: join(path, NOTES),
    notes: head(await read(NOTES), MOST.notes),
    ...(guide && { guide: guide.name, guide_text: head(await read(guide.file), MOST.guide) }),
    ...(found && {
      inside: found.filter((rel) => rel.includes('/')),
      texts: await shortTexts(
        found.filter((rel) => rel !== guide?.file),
        read,
      ),
    }),
    ...(place.copy && { copy_of: place.folder }),
  };
}

/**
 * Returns a reader of texts in the folder. It never follows links out of the folder, in any permission mode: agents can
 * make links.
 */
function readerFor(agent_id: string, folder: string): ReadText {
  return async (rel, mostBytes = MAX_TEXT_BYTES) => {
    try {
      const path = join(folder, rel);
      const real = realPath(path);
      if (!pathBelow(realPath(folder), real) || (await stat(real)).size > mostBytes) return undefined;
      const { decision } = decide({ kind: 'read_file', agent_id, path, place: [folder] });
      return decision === 'allow' ? await loadText(real) : undefined;
    } catch {
      return undefined;
    }
  };
}

function foldersFirst(entries: Dirent[]): string[] {
  return [
    ...entries.filter((entry) => entry.isDirectory()).map(({ name }) => `${name}/`),
    ...entries.filter((entry) => !entry.isDirectory()).map(({ name }) => name),
  ];
}

function guideAmong(entries: Dirent[]) {
  for (const name of GUIDES) {
    const found = entries.find((entry) => entry.isFile() && entry.name.toLowerCase() === name.toLowerCase());
    if (found) return { name, file: found.name };
  }
  return undefined;
}

function head(file: TextFile | undefined, length: number): string {
  const text = file?.body ?? '';
  return text.length > length ? `${cut(text, length)}\n…` : text;
}

/** The files in a small folder, as relative paths with "/", level by level. Undefined if it proves too large. */
async function smallFolderFiles(folder: string): Promise<string[] | undefined> {
  const files: string[] = [];
  const waiting: string[][] = [[]];
  for (let below; (below = waiting.shift());) {
    for (const entry of await listed(join(folder, ...below)).catch(() => [])) {
      if (entry.name.startsWith('.')) continue;
      const segments = [...below, entry.name];
      if (entry.isFile()) files.push(segments.join('/'));
      if (entry.isDirectory() && !NOT_LOOKED_INTO.has(entry.name) && segments.length < LOOK.depth) {
        waiting.push(segments);
      }
    }
    if (files.length > LOOK.files || waiting.length > LOOK.waitingFolders) return undefined;
  }
  return files;
}

async function shortTexts(files: string[], read: ReadText) {
  const texts: NonNullable<WorkBrief['texts']> = [];
  let left = TEXTS.lengthInAll;
  for (const path of files.filter((rel) => TEXT_NAME.test(rel))) {
    const file = await read(path, TEXTS.bytesEach);
    if (!file?.utf8 || !file.body || file.body.length > Math.min(TEXTS.lengthEach, left)) continue;
    texts.push({ path, text: file.body.replaceAll('\r\n', '\n') });
    left -= file.body.length;
    if (texts.length === TEXTS.count) break;
  }
  return texts;
}

async function listed(folder: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries.sort((a, b) => a.name.localeCompare(b.name));
}
