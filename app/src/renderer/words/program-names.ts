import { isWordKey, t } from './lookup.ts';

/** The displayed name of an AI program on this computer. */
export function programName(id: string, fallback = ''): string {
  const key = `program_${id.toLowerCase()}`;
  return isWordKey(key) ? t(key) : fallback || id;
}
