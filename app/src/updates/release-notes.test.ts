import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openBuildIdentity } from '../settings/build-identity.ts';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { currentNotes, openReleaseNotes } from './release-notes.ts';

const folder = makeShellInMemory().app.folder('profile');
openSettings(folder);
openBuildIdentity({ appFolder: folder, appVersion: '1.2.3', shellVersion: () => '' });
openReleaseNotes(folder);

test.each([
  ['pt-PT', '{"en": ["New"], "pt-br": ["Novo", null, ""]}', ['Novo']],
  ['fr', '{"en": ["New"], "fr": []}', ['New']],
  ['de', '{"en": ["New"], "de": "Neu"}', ['New']],
  ['en', JSON.stringify({ en: Array(13).fill('x'.repeat(241)) }), Array(12).fill('x'.repeat(240))],
  ['en', '{"en": ["Ne', []],
])('the notes for %s, case %#', (ui_language, stored, notes) => {
  saveConfig({ ui_language });
  writeFileSync(join(folder, '1.2.3.json'), stored);
  expect(currentNotes()).toMatchObject({ version: '1.2.3', notes });
});
