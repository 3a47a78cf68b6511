// Languages that the app's own fonts can't write, each with the small Debian package of a font. Imports no packages.
import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const interfaceFonts = 'fonts-noto-ui-core';
export const packages = new Map([
  ['ar', interfaceFonts],
  ['fa', interfaceFonts],
  ['ur', interfaceFonts],
  ['hi', interfaceFonts],
  ['zh', 'fonts-wqy-microhei'],
  ['ko', 'fonts-wqy-microhei'],
  ['ja', 'fonts-vlgothic'],
]);

/** The packages to install for those `languages` that no font on this computer can write. None except on Linux. */
export async function missingFonts(languages = [...packages.keys()]) {
  const wanted = languages.filter((language) => packages.has(language));
  if (process.platform !== 'linux' || !wanted.length) return [];
  const covered = await coveredLanguages();
  const missing = wanted
    .filter((language) => !covered.has(language))
    .map((language) => packages.get(language));
  return [...new Set(missing)];
}

/** The languages that this computer's fonts can write. Empty if `fc-list` is missing, as on computers without fonts. */
async function coveredLanguages() {
  const { stdout } = await promisify(execFile)('fc-list', ['--format', '%{lang}|']).catch(() => ({
    stdout: '',
  }));
  return new Set(stdout.split('|').map((language) => language.split('-')[0]));
}
