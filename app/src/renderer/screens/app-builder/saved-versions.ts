// Reads the summary of a saved version: the builder's answer to a request, or what an outside tool was about to change.
// Outside tools are programs that edit the app through MCP. They may save many versions within a minute, which are
// grouped into one entry.
import { clip } from '../../../shared/short-text.ts';
import type { AppSnapshot } from './routes.ts';

/** Two versions that an outside tool saved within this time belong to the same group. */
const BURST_GAP_MS = 150_000;

type VersionKind =
  | 'plain'
  | 'backup'
  | 'image'
  | 'file'
  | 'page'
  | 'component'
  | 'table'
  | 'tableNew'
  | 'records'
  | 'function'
  | 'rename'
  | 'changes'
  | 'ai'
  | 'external'
  | 'unpublish'
  | 'beforeDelete'
  | 'platformFix'
  | 'request'
  | 'start';

export interface VersionDescription {
  kind: VersionKind;
  /** The name of what changed, or the first sentence of the builder's answer to a request. Often empty. */
  target: string;
  /** Set if an outside tool made the change. */
  external?: true;
  /** How the outside tool describes the changes, if it made several together. */
  note?: string;
}

export interface VersionItem {
  snap: AppSnapshot;
  date: Date | null;
  what: VersionDescription;
}

export interface VersionEntry {
  key: string;
  /** The entry's versions, newest first. If there are several, an outside tool saved them shortly after one another. */
  items: VersionItem[];
  last: VersionItem;
  first: VersionItem;
}

/** The first sentence of the builder's answer, without its markdown. */
export function versionSentence(text: string): string {
  const plain = text.replace(/<[^>]{1,40}>.*$/s, ' ').replace(/[`*_#>]+/g, ' ');
  const line =
    plain
      .split(/\r?\n/)
      .map((one) => one.trim())
      .find(Boolean) ?? '';
  return clip(/^.{12,}?[.!?。](?=\s|$)/.exec(line)?.[0] ?? line, 140);
}

/** Summaries of versions that outside tools saved. The first match counts; its capture group names what changed. */
const outside: [line: RegExp, kind: VersionKind][] = [
  [/^MCP before file (?:write|patch|restore)\b/, 'file'],
  [/^MCP before file rename\b/, 'rename'],
  [/^MCP before entity schema create: (.+)$/s, 'tableNew'],
  [/^MCP before entity schema update: (.+)$/s, 'table'],
  [/^MCP before record mutation(?:: (.+))?$/s, 'records'],
  [/^MCP before AI update\b/, 'ai'],
  [/^MCP before /, 'external'],
];

const ofPlatform: [line: RegExp, kind: VersionKind][] = [
  [/^⏪/, 'backup'],
  [/^before unpublishing/i, 'unpublish'],
  [/^before deleting the app/i, 'beforeDelete'],
  [/^before a platform fix/i, 'platformFix'],
];

export function describeVersion(summary: string): VersionDescription {
  const line = summary.trim();
  if (!line) return { kind: 'plain', target: '' };

  const [, path = ''] = /^MCP before file (?:write|patch|restore): (.+)$/s.exec(line) ?? [];
  if (path.trim()) return describeFile(path.trim());
  const [isSet, note = ''] = /^MCP before change set apply(?:: (.+))?$/s.exec(line) ?? [];
  if (isSet) return { kind: 'changes', target: '', external: true, note: note.trim() };
  for (const [pattern, kind] of outside) {
    const found = pattern.exec(line);
    if (found) return { kind, target: found[1]?.trim() ?? '', external: true };
  }

  const own = ofPlatform.find(([pattern]) => pattern.test(line));
  return own ? { kind: own[1], target: '' } : { kind: 'request', target: versionSentence(line) };
}

const IMAGE = /\.(png|jpe?g|webp|gif|svg|avif|ico|bmp)$/i;
const MEDIA = /\.(mp4|webm|mov|mp3|wav|ogg|pdf|woff2?|ttf)$/i;

function describeFile(path: string): VersionDescription {
  const name = path.split('/').findLast(Boolean) ?? '';
  const stem = name.replace(/\.[a-z\d]+$/i, '');
  const is = (kind: VersionKind, target: string) => ({ kind, target, external: true as const });
  if (IMAGE.test(name)) return is('image', name);
  if (MEDIA.test(name)) return is('file', name);
  if (path.startsWith('pages/')) return is('page', stem);
  if (path.startsWith('components/') || /^Layout\.jsx?$/.test(path)) return is('component', stem);
  if (path.startsWith('entities/')) return is('table', stem);
  if (/^(functions|cron)\//.test(path)) return is('function', stem);
  return is('file', name || path);
}

/** Groups the saved versions. `snapshots` and the returned groups begin with the newest. */
export function groupVersions(
  snapshots: AppSnapshot[],
  toDate: (timestamp: string) => Date | null,
): VersionEntry[] {
  const runs: VersionItem[][] = [];
  for (const snap of snapshots) {
    const item = { snap, date: toDate(snap.timestamp), what: describeVersion(snap.summary) };
    const run = runs.at(-1);
    if (run && isOneRun(run.at(-1), item)) run.push(item);
    else runs.push([item]);
  }
  return runs.map((items) => ({ key: items[0]!.snap.id, items, last: items[0]!, first: items.at(-1)! }));
}

function isOneRun(before: VersionItem | undefined, item: VersionItem) {
  if (!before?.what.external || !item.what.external || !before.date || !item.date) return false;
  return Math.abs(before.date.getTime() - item.date.getTime()) <= BURST_GAP_MS;
}

/** What the versions of a group changed: names without duplicates, and how many images and other files. */
export function burstParts(items: VersionItem[]) {
  const parts = {
    pages: [] as string[],
    components: [] as string[],
    tables: [] as string[],
    images: 0,
    other: 0,
  };
  const lists: Partial<Record<VersionKind, string[]>> = {
    page: parts.pages,
    component: parts.components,
    table: parts.tables,
    tableNew: parts.tables,
    records: parts.tables,
  };
  for (const { what } of items) {
    const list = lists[what.kind];
    if (list) {
      if (what.target && !list.includes(what.target)) list.push(what.target);
    } else if (what.kind === 'image') parts.images++;
    else parts.other++;
  }
  return parts;
}
