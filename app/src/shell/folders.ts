// The paths of the owner's folders and of the profile on each system.
import { readFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Folder } from './types.ts';

export function profileFolder(name: string): string {
  const { APPDATA } = process.env;
  if (process.platform === 'win32') return join(APPDATA ?? join(homedir(), 'AppData', 'Roaming'), name);
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support', name);
  return join(configFolder(), name);
}

/** The folder for programs' settings on Linux. */
export const configFolder = () => process.env['XDG_CONFIG_HOME'] || join(homedir(), '.config');

const usualNames = { documents: 'Documents', downloads: 'Downloads', pictures: 'Pictures', videos: 'Videos' };
const xdgNames = { documents: 'DOCUMENTS', downloads: 'DOWNLOAD', pictures: 'PICTURES', videos: 'VIDEOS' };

export function ownerFolder(name: Exclude<Folder, 'profile' | 'assets'>): string {
  if (name === 'home') return homedir();
  if (name === 'temp') return tmpdir();
  const usual = process.platform === 'darwin' && name === 'videos' ? 'Movies' : usualNames[name];
  return (process.platform === 'linux' && translatedFolder(xdgNames[name])) || join(homedir(), usual);
}

/** The path of a folder such as "Documents". On Linux, a settings file has these paths in the owner's language. */
function translatedFolder(xdgName: string): string | undefined {
  try {
    const line = new RegExp(`^XDG_${xdgName}_DIR="(.+)"`, 'm').exec(
      readFileSync(join(configFolder(), 'user-dirs.dirs'), 'utf8'),
    );
    return line?.[1]?.replace('$HOME', homedir());
  } catch {
    return undefined;
  }
}
