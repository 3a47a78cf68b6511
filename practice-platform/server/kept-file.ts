// Data that the practice platform keeps from one launch to the next.
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** Reads stored data; undefined without any. A broken file is renamed, so that it isn't replaced. */
export function readKept(file: string): unknown {
  if (!existsSync(file)) return undefined;
  const text = readFileSync(file, 'utf8');
  try {
    return JSON.parse(text);
  } catch {
    renameSync(file, `${file}.broken-${Date.now()}`);
    return undefined;
  }
}

export function keep(file: string, value: unknown) {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(`${file}.tmp`, JSON.stringify(value, null, 2));
  renameSync(`${file}.tmp`, file);
}
