// JSON files in the profile folder, where the app keeps its own data. A new version is written beside the file and then
// renamed, so that a crash leaves the old version or the new one.
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode, unlessMissing } from './file-errors.ts';

/** The file's value; undefined if the file is missing or can't be read. To change the value, use `changeJson`. */
export function readJson(file: string): unknown {
  return readJsonOrFailure(file).value;
}

/** Returns `{}` for a missing file, `broken` for one that isn't JSON, `failure` for one that can't be read. */
export function readJsonOrFailure(file: string): { value?: unknown; failure?: unknown; broken?: true } {
  try {
    return { value: JSON.parse(readFileSync(file, 'utf8')) };
  } catch (failure) {
    if (failure instanceof SyntaxError) return { broken: true };
    return errorCode(failure) === 'ENOENT' ? {} : { failure };
  }
}

/**
 * Writes what `change` makes of the file's value. The value is undefined if the file is missing or no JSON; a broken
 * file is kept under another name. Throws if the file can't be read, and leaves it as it is.
 */
export function changeJson<Next>(file: string, change: (current: unknown) => Next): Next {
  const next = change(currentValue(file));
  replaceFile(file, JSON.stringify(next, null, 2));
  return next;
}

/** Removes temporary files of an earlier start that was killed while it wrote. Never fails. */
export async function clearTornWrites(folder: string) {
  const torn = (name: string) => /\.\d+\.tmp$/.test(name) && !name.endsWith(`.${process.pid}.tmp`);
  try {
    const names = ((await unlessMissing(readdir(folder))) ?? []).filter(torn);
    await Promise.all(names.map((name) => rm(join(folder, name), { force: true })));
  } catch (failure) {
    console.error(`torn writes were not cleared: ${(failure as Error).message}`);
  }
}

export function replaceFile(file: string, data: string | Uint8Array) {
  const temporary = `${file}.${process.pid}.tmp`;
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
  try {
    writeFileSync(temporary, data, { mode: 0o600, flush: true });
    renameSync(temporary, file);
  } catch (failure) {
    rmSync(temporary, { force: true });
    throw failure;
  }
}

/** Keeps a broken file beside its place, under another name. */
export function setAside(file: string) {
  renameSync(file, `${file}.broken-${Date.now()}`);
}

function currentValue(file: string): unknown {
  let text: string;
  try {
    text = readFileSync(file, 'utf8');
  } catch (failure) {
    if (errorCode(failure) === 'ENOENT') return undefined;
    throw failure;
  }
  try {
    return JSON.parse(text);
  } catch {
    setAside(file);
    return undefined;
  }
}
