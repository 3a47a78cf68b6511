/** Release notes: a file for each version, shipped with the app. Some versions have none. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { readJson } from '../foundation/json-file.ts';
import { unzip } from '../foundation/zip.ts';
import { versionFolder } from '../loader/staged-state.ts';
import { appVersion } from '../settings/build-identity.ts';
import { currentLang } from '../settings/main-words.ts';
import { cut } from '../shared/cut.ts';
import { appLanguage } from '../shared/languages.ts';
import type { CurrentNotes, ReleaseNotes } from '../shared/records/update.ts';

const MOST_LINES = 12;
const LONGEST_LINE = 240;

let ownFolder = '';

export function openReleaseNotes(folder: string) {
  ownFolder = folder;
}

export function currentNotes(): CurrentNotes {
  const version = appVersion();
  return notesOf(version, readJson(join(ownFolder, `${version}.json`)));
}

/** The notes of a downloaded version, read from its signed archive. */
export function stagedNotes(root: string, version: string): CurrentNotes {
  try {
    const archive = unzip(readFileSync(versionFolder(root, version).archive));
    return notesOf(version, JSON.parse(String(archive.read(`release-notes/${version}.json`))));
  } catch {
    return notesOf(version, null);
  }
}

/** Drops empty lines, and limits the number of lines and their length. */
export const linesOf = (lines: unknown[]) =>
  lines
    .map((line) => cut(line, LONGEST_LINE))
    .filter(Boolean)
    .slice(0, MOST_LINES);

function notesOf(version: string, stored: unknown): CurrentNotes {
  const all = byLanguage(stored);
  return { version, notes: notesFrom(all, currentLang()), notes_by_language: all };
}

/** The notes by language; null if there are none, as when the file is missing or damaged. */
function byLanguage(stored: unknown): ReleaseNotes | null {
  const lists = Object.entries<unknown>(Object(stored)).flatMap(([code, lines]) =>
    Array.isArray(lines) ? [[code, lines.map((line) => cut(line, LONGEST_LINE))] as const] : [],
  );
  return lists.length ? Object.fromEntries(lists) : null;
}

/** The notes in `language`, or in English if there are none. */
function notesFrom(notes: ReleaseNotes | null, language: string): string[] {
  const own = notes?.[appLanguage(language)];
  return linesOf(own?.length ? own : (notes?.['en'] ?? []));
}
