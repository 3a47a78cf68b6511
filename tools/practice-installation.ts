// An installation to practice updates on, and the releases for it. All of it lies in one folder, the workshop: the key,
// the payload from which every version is made, the installation and `releases/`.
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ReleaseKind } from '../practice-platform/releases/kinds.ts';
import { buildPayload, checkoutVersion, makeInstallation } from './payload.ts';
import { filesIn, newPrivateKey, publicEntry, writeRelease, type Files } from './signed-release.ts';

const keyIn = (workshop: string) => join(workshop, 'practice-key.pem');

/** Makes an installation and returns its folder. The key and the releases of an earlier installation are kept. */
export async function makePracticeInstallation(workshop: string, buildCode?: (folder: string) => unknown) {
  const [payload, installation] = [join(workshop, 'payload'), join(workshop, 'Zevovozo Desktop')];
  mkdirSync(workshop, { recursive: true });
  if (!existsSync(keyIn(workshop))) writeFileSync(keyIn(workshop), newPrivateKey(), { mode: 0o600 });
  for (const old of [payload, installation]) rmSync(old, { recursive: true, force: true });
  const keys = [publicEntry(readFileSync(keyIn(workshop), 'utf8'))];
  await buildPayload(payload, { version: checkoutVersion(), keys }, buildCode);
  cpSync(payload, installation, { recursive: true });
  await makeInstallation(installation);
  return installation;
}

/**
 * Returns a `buildCode` that copies a finished build and makes it start with the test driver. Leaves out the practice
 * platform and the source maps of the pages for tests, since a loader refuses larger payloads.
 */
export const drivenCodeOf = (build: string) => (folder: string) => {
  const isLeftOut = (path: string) =>
    path === join(build, 'practice-platform.mjs') ||
    (path.startsWith(join(build, 'driven-pages')) && path.endsWith('.map'));
  cpSync(build, folder, { recursive: true, filter: (path) => !isLeftOut(path) });
  cpSync(join(build, 'driven-app.mjs'), join(folder, 'main.mjs'));
};

export function makePracticeRelease(workshop: string, version: string, kind: ReleaseKind) {
  const files: Files = {
    ...filesIn(join(workshop, 'payload')),
    'package.json': JSON.stringify({ name: 'zevovozo-desktop', version, type: 'module' }),
    [`release-notes/${version}.json`]: JSON.stringify(notes),
  };
  if (kind === 'throws') {
    // the parts that load while the browser starts, including those that an earlier build left behind
    const parts = Object.keys(files).filter((name) => /^src\/main-\w+\.mjs$/.test(name));
    for (const part of parts.length ? parts : ['src/main.mjs'])
      files[part] = `throw new Error('This practice version fails while it loads');\n${files[part]}`;
  }
  if (kind === 'no-window') files['src/main.mjs'] = 'setTimeout(() => process.exit(1), 300);';
  const key = kind === 'other-key' ? newPrivateKey() : readFileSync(keyIn(workshop), 'utf8');
  writeRelease(join(workshop, 'releases'), files, key, {
    version,
    min_loader: kind === 'newer-loader' ? 2 : 1,
  });
  writeFileSync(join(workshop, 'releases', version, 'notes.json'), JSON.stringify(notes.en));
}

const notes = {
  en: [
    'Long conversations open faster.',
    'Search now finds words in attached documents.',
    'Fixed a reminder that could appear twice after waking from sleep.',
  ],
  he: [
    'שיחות ארוכות נפתחות מהר יותר.',
    'החיפוש מוצא עכשיו גם מילים במסמכים מצורפים.',
    'תוקנה תזכורת שהופיעה לפעמים פעמיים אחרי יציאה ממצב שינה.',
  ],
};
