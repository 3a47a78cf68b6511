// The scripts that the app's own fonts don't have, and the small Debian packages that do. Uses Node's own modules only.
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

/**
 * The packages that would bring what no font on this computer has. Without `languages` all of the app's are meant.
 * Other systems than Linux come with every script.
 */
export async function missingFonts(languages = [...packages.keys()], system = process.platform) {
  const wanted = languages.filter((language) => packages.has(language));
  if (system !== 'linux' || !wanted.length) return [];
  const covered = await coveredLanguages();
  const missing = wanted
    .filter((language) => !covered.has(language))
    .map((language) => packages.get(language));
  return [...new Set(missing)];
}

/** A system without fontconfig's own program has no fonts to speak of. */
async function coveredLanguages() {
  const { stdout } = await promisify(execFile)('fc-list', ['--format', '%{lang}|']).catch(() => ({
    stdout: '',
  }));
  return new Set(stdout.split('|').map((language) => language.split('-')[0]));
}
