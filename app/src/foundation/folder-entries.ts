import { readdirSync, type Dirent } from 'node:fs';

/** The folder's entries; none if the folder is missing or can't be read. */
export function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

export const namesIn = (folder: string) => entriesOf(folder).map(({ name }) => name);
