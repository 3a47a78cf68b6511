/** What is new in a version: one file for each, shipped with the app. A version may have none. */
import { join } from 'node:path';
import { readJson } from '../foundation/json-file.ts';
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
  const all = bundledNotes(ownFolder, version);
  return { version, notes: notesFrom(all, currentLang()), notes_by_language: all };
}

/** Null without a file, or with a damaged one. */
function bundledNotes(folder: string, version: string): ReleaseNotes | null {
  const stored = Object.entries<unknown>(Object(readJson(join(folder, `${version}.json`))));
  const lists = stored.flatMap(([code, lines]) =>
    Array.isArray(lines) ? [[code, lines.map((line) => cut(line, LONGEST_LINE))] as const] : [],
  );
  return lists.length ? Object.fromEntries(lists) : null;
}

/** English where that language has no lines. */
function notesFrom(notes: ReleaseNotes | null, language: string): string[] {
  const own = notes?.[appLanguage(language)];
  const lines = own?.length ? own : (notes?.['en'] ?? []);
  return lines.filter(Boolean).slice(0, MOST_LINES);
}
