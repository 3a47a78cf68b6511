import { statSync } from 'node:fs';
import { lstatIfThere } from './exact-names.ts';

/** The system's code of a failure, such as "ENOENT"; empty if the failure has no code. */
export function errorCode(failure: unknown): string {
  return String((failure as NodeJS.ErrnoException | undefined)?.code ?? '');
}

export const isDiskFull = (failure: unknown) => ['ENOSPC', 'EDQUOT'].includes(errorCode(failure));

/** Nothing is at the path: a folder above it is missing, is a file, or is a link that leads in a circle. */
const MISSING = ['ENOENT', 'ENOTDIR', 'ELOOP'];

/** Undefined if nothing is at the path. Other failures are thrown: an unreadable file still exists. */
export async function unlessMissing<Value>(call: Promise<Value>): Promise<Value | undefined> {
  try {
    return await call;
  } catch (failure) {
    if (MISSING.includes(errorCode(failure))) return undefined;
    throw failure;
  }
}

/** Whether anything has that name, even a broken link. False also if the system doesn't say. */
export function isThere(path: string): Promise<boolean> {
  return lstatIfThere(path).then(Boolean, () => false);
}

/** Whether the path is a folder or a link to one. False also if the system doesn't say. */
export function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
}
