import { isWordKey, t } from './lookup.ts';

export function programName(id: string, fallback = ''): string {
  const key = `program_${id.toLowerCase()}`;
  return isWordKey(key) ? t(key) : fallback || id;
}
