// Finds the full path of a program to start. With only a name the system might start one from the working folder, where
// agents can write.
import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

/** The first program of this name on the search path. Relative entries are skipped. */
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

/** A program that comes with Linux, which agents can't replace. Missing on other systems. */
export const linuxProgram = (name: string) =>
  process.platform === 'linux' ? findProgram(name, '/usr/bin:/bin:/usr/sbin:/sbin') : undefined;

/** A program that comes with Windows. `path` is relative to the Windows folder. */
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
