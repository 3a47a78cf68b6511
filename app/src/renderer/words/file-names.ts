import type { Uncovered } from '../../shared/records/restore.ts';
import { isolate } from './isolate.ts';

/** A list of file names for a sentence, with "…" for those not named. */
export function fileNames({ names, count, more }: Uncovered): string {
  return [...names.map(isolate), ...(more || count > names.length ? ['…'] : [])].join(', ');
}
