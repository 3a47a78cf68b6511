import { readdirSync, type Dirent } from 'node:fs';

/** Of a folder that can't be read, or isn't there, none. */
export function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}
