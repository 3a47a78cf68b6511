// Programs are started by their full path. By its bare name a system may find one in the working folder, which is the
// owner's, and agents write there.
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

/** The first program of this name on the search path. Entries that count from the working folder are passed over. */
export function findProgram(
  name: string,
  searchPath = process.env['PATH'] ?? '',
  endings = [process.platform === 'win32' ? '.exe' : ''],
): string | undefined {
  return searchPath
    .split(delimiter)
    .map((folder) => folder.replace(/^"(.*)"$/, '$1'))
    .filter((folder) => isAbsolute(folder))
    .flatMap((folder) => endings.map((ending) => join(folder, name + ending)))
    .find(isProgram);
}

/** One that comes with Windows, named from the Windows folder on. */
export function windowsProgram(path: string): string {
  return join(process.env['SystemRoot'] || 'C:\\Windows', path);
}

export const powerShell = () => windowsProgram('System32/WindowsPowerShell/v1.0/powershell.exe');

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
