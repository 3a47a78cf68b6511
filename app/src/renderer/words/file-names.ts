import type { Uncovered } from '../../shared/records/restore.ts';
import { isolate } from './isolated.ts';

/** The files as a sentence lists them. "…" stands for those that aren't named. */
export function fileNames({ names, count, more }: Uncovered): string {
  return [...names.map(isolate), ...(more || count > names.length ? ['…'] : [])].join(', ');
}
