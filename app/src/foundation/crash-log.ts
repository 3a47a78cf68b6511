/** The log of crashes and errors on this computer: one line each, without private data, limited in size and number. */
import { randomInt } from 'node:crypto';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { cut } from '../shared/cut.ts';
import {
  MAX_MESSAGE,
  MAX_STACK,
  MAX_WHERE,
  type CrashEntry,
  type CrashKind,
  type WindowError,
} from '../shared/records/problem.ts';
import { errorCode } from './file-errors.ts';
import { replaceFile } from './json-file.ts';
import { inSourceTerms } from './page-sources.ts';
import { rateLimit } from './rate-limit.ts';
import { withoutPrivateData } from './private-data.ts';

const MAX_ENTRIES = 200;
const MAX_FILE_BYTES = 512 * 1024;
const PER_MINUTE = 12;

interface Surroundings {
  profile: string;
  home: string;
  /** The secret and the build are functions, since they aren't known yet when the log opens. */
  sessionSecret: () => string;
  build: () => { version: string; build_sha: string };
}

let log: (Surroundings & { file: string; mayRecord: () => boolean }) | undefined;

export function openCrashLog(surroundings: Surroundings) {
  const file = join(surroundings.profile, 'crash-log.jsonl');
  log = { ...surroundings, file, mayRecord: rateLimit(PER_MINUTE, 60_000) };
}

/** Returns null if the entry wasn't written. Never throws, since an uncaught failure would be recorded here again. */
export function recordCrash(kind: CrashKind, failure: unknown, { where = '' } = {}): CrashEntry | null {
  try {
    if (!log?.mayRecord()) return null;
    const entry = makeEntry(log, kind, failure, where);
    replaceFile(log.file, asLines([...readEntries(log.file), entry].slice(-MAX_ENTRIES)));
    return entry;
  } catch {
    return null;
  }
}

export function recordRenderer(payload: Partial<WindowError> | undefined) {
  const failure = {
    message: payload?.message || 'error',
    stack: inSourceTerms(String(payload?.stack ?? '')),
  };
  // keeps only the file and line of the script's address
  const where = inSourceTerms(String(payload?.source ?? '')).replace(/^(?:.*\/)?(.*:\d+):\d+$/, '$1');
  return recordCrash('window_error', failure, { where });
}

/** Records crashed processes. A clean exit isn't recorded, and a killed process only if it showed a window. */
export function recordProcessGone(gone: {
  type: string;
  reason: string;
  exitCode: number | null;
  address: string;
}) {
  const { type, reason, exitCode, address } = gone;
  if (reason === 'clean-exit') return;
  const ending = `process ended: ${reason} (exit ${exitCode ?? 'unknown'})`;
  if (type === 'page') recordCrash('window_gone', `the window ${ending}`, { where: pageName(address) });
  else if (reason !== 'killed') recordCrash('process_gone', `${type} ${ending}`);
}

/** The entries, the newest first. Fails if the file exists but can't be read. */
export function listCrashes(limit = 50): CrashEntry[] {
  return log ? readEntries(log.file).reverse().slice(0, limit) : [];
}

export function clearCrashes() {
  if (log) rmSync(log.file, { force: true });
}

function makeEntry(around: Surroundings, kind: CrashKind, failure: unknown, where: string): CrashEntry {
  const { profile, home } = around;
  const hidden = { profile, home, sessionSecret: around.sessionSecret() };
  const clean = (text: unknown, most: number) => cut(withoutPrivateData(String(text ?? ''), hidden), most);
  const { message, reason, stack }: Record<string, unknown> = Object(failure);
  const { version, build_sha } = around.build();
  const now = new Date();
  const random = randomInt(36 ** 6)
    .toString(36)
    .padStart(6, '0');
  return {
    id: `crash_${now.getTime().toString(36)}_${random}`,
    at: now.toISOString(),
    kind,
    message: clean(message || reason || String(failure), MAX_MESSAGE),
    stack: clean(stack, MAX_STACK),
    where: clean(where, MAX_WHERE),
    version,
    build_sha: build_sha.slice(0, 12),
  };
}

/** The address's folder and file name, since all of the app's own pages are called "index.html". */
function pageName(address: string): string {
  return URL.canParse(address)
    ? new URL(address).pathname.split('/').filter(Boolean).slice(-2).join('/')
    : '';
}

/** All entries, the oldest first. Skips damaged lines. */
function readEntries(file: string): CrashEntry[] {
  try {
    return readFileSync(file, 'utf8').split('\n').flatMap(readEntry);
  } catch (failure) {
    if (errorCode(failure) === 'ENOENT') return [];
    throw failure;
  }
}

function readEntry(line: string): CrashEntry[] {
  try {
    const entry = JSON.parse(line) as CrashEntry | null;
    return typeof entry?.id === 'string' ? [entry] : [];
  } catch {
    return [];
  }
}

/** Writes the entries as lines. While they are too long, leaves out the oldest quarter of them. */
function asLines(entries: CrashEntry[]): string {
  const text = entries.map((entry) => `${JSON.stringify(entry)}\n`).join('');
  const fits = entries.length < 2 || Buffer.byteLength(text) <= MAX_FILE_BYTES;
  return fits ? text : asLines(entries.slice(Math.ceil(entries.length / 4)));
}
