import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { root } from '../run.mjs';
import { familiesOf, statesOf, textsOf } from './families.ts';
import { sheetFor, takeBack } from './sheet.ts';
import { faultOf, faultsOf } from './word-check.ts';

/** Checking 200,000 words takes long on a busy machine. */
test('no word of any family and language has a fault', { timeout: 180_000 }, () => {
  expect(familiesOf(root).length).toBeGreaterThan(10);
  expect(faultsOf(root)).toEqual([]);
});

test.each([
  ['de', 'Files: {n} of {n}', '{n} קבצים', '{n} Dateien', 'the placeholders differ'],
  ['de', 'One\ntwo', '', 'Eins zwei', 'the line breaks differ'],
  ['de', '🆕 New app', '', 'Neue App', 'the emoji at its start differ'],
  ['de', ' to {purpose}', '', '{purpose}', 'the blanks at its ends differ'],
  ['de', 'Sign out', 'יציאה', 'Sign out', 'it is still English'],
  ['de', 'Zevovozo Desktop', 'Zevovozo Desktop', 'Zevovozo Desktop', ''],
  ['de', 'Version {n}', 'גרסה {n}', 'Version {n}', ''],
  ['fa', 'One', '', 'يك', 'it has the Arabic letter'],
  ['ar', 'One', '', '\u200fواحد', 'it has a direction mark'],
  ['ar', 'Also Ctrl + /.', '', 'أيضًا \u2066Ctrl + /\u2069.', ''],
  ['ja', 'Connect WhatsApp', 'חיבור WhatsApp', 'Connect WhatsApp', 'it is still English'],
  ['ja', 'Connect WhatsApp now', 'חיבור WhatsApp', 'WhatsApp と connect now', 'most of its letters'],
  ['zh', 'Only on Telegram.', 'רק ב־Telegram.', '仅限 Telegram。', ''],
  ['ja', 'WhatsApp via API', 'WhatsApp דרך API', 'API で WhatsApp', ''],
])('in %s, "%s" (%s) as "%s": %s', (language, english, hebrew, text, fault) => {
  const found = faultOf(language, english, hebrew, text);
  expect(fault ? found.startsWith(fault) : !found, found).toBe(true);
});

test.each([
  ['de', { found: '{n} matches', found_one: '1 match' }],
  ['fr', { found: '{n} matches', found_one: '{n} matches' }],
  ['ja', { found: '{n} matches' }],
  [
    'ru',
    { found: '{n} matches', found_one: '{n} matches', found_few: '{n} matches', found_many: '{n} matches' },
  ],
  ['ar', { found_zero: '0 matches', found_one: '1 match', found_two: '2 matches', found_few: '{n} matches' }],
])('the team canvas counts as people do in %s', (language, forms) => {
  const english = { found: '{n} matches', found_one: '1 match' };
  const texts = textsOf({ name: 'live-team', folder: '', english }, language);
  expect(texts).toMatchObject(forms);
  if (language !== 'ar') expect(texts).toEqual(forms);
});

test('a text that only some languages have is asked of no other', () => {
  const english = { 'share.title': 'Invitation', 'shares.title': 'Shares' };
  const family = { name: 'runtime/locales', folder: '', english, only: { 'share.': ['he'] } };
  expect(['he', 'de'].map((language) => Object.keys(textsOf(family, language)))).toEqual([
    ['share.title', 'shares.title'],
    ['shares.title'],
  ]);
});

function oneFamily(english: Record<string, string>) {
  const folder = mkdtempSync(join(tmpdir(), 'words-'));
  const words = join(folder, 'app/src/settings/words');
  const file = (language: string) => join(words, `${language}.json`);
  const write = (language: string, texts: object) => writeFileSync(file(language), JSON.stringify(texts));
  mkdirSync(words, { recursive: true });
  write('en', english);
  const states = () => {
    const [family] = familiesOf(folder);
    return family && Object.fromEntries(statesOf(folder, family, 'fr'));
  };
  return { folder, write, states, french: () => JSON.parse(readFileSync(file('fr'), 'utf8')) as object };
}

test('texts go out as numbered lines and come back; one whose English has changed is stale', () => {
  const english = { ask: 'Sure?', save: 'Save', start: 'Write: ' };
  const { folder, write, states, french } = oneFamily(english);
  expect(sheetFor(folder, 'window', 'fr', false)).toContain('2 | save | Save');
  expect(takeBack(folder, 'window', 'fr', "3 | Écrire :\n1 | Sûr d'accord ?")).toMatchObject({ added: 2 });
  expect(Object.entries(french())).toEqual([
    ['ask', 'Sûr d’accord\u00a0?'],
    ['start', 'Écrire\u00a0: '],
  ]);
  write('en', { ...english, ask: 'Really sure?' });
  expect(states()).toEqual({ ask: 'stale', save: 'missing', start: 'fresh' });
  sheetFor(folder, 'window', 'fr', false);
  expect(takeBack(folder, 'window', 'fr', '1 | Vraiment ?\n2 | Enregistrer')).toMatchObject({ changed: 1 });
  expect(new Set(Object.values(states() ?? {}))).toEqual(new Set(['fresh']));
});

test('a bad line is named and leaves everything as it was', () => {
  const { folder, states } = oneFamily({ save: 'Save', count: '{n} files' });
  sheetFor(folder, 'settings', 'fr', false);
  const { bad } = takeBack(folder, 'settings', 'fr', '1 | Enregistrer\n2 | fichiers\n3 | Quoi\n1 | Encore');
  expect(bad.map((line) => line.split('\n')[0])).toEqual(['2 | fichiers', '3 | Quoi', '1 | Encore']);
  expect(states()).toEqual({ save: 'missing', count: 'missing' });
});

test('what web screens say in their code is one family, in the order of the code, and a pack in the order of its texts', () => {
  const folder = mkdtempSync(join(tmpdir(), 'words-'));
  const screens = join(folder, 'app/src/renderer/web-screens');
  mkdirSync(join(screens, 'people/words'), { recursive: true });
  writeFileSync(join(screens, 'people/list.tsx'), `say('Save');\nsay('Delete {0}?', [n]);`);
  writeFileSync(join(screens, 'people/words/he.json'), '{"Delete {0}?": "למחוק את {0}?", "Save": "שמירה"}');
  expect(sheetFor(folder, 'web-screens', 'fr', false)).toEqual([
    '# web-screens/copy people/list.tsx',
    '1 | Save | שמירה',
    '2 | Delete {0}? | למחוק את {0}?',
  ]);
  expect(takeBack(folder, 'web-screens', 'fr', '1 | Enregistrer\n2 | Supprimer {0} ?')).toMatchObject({
    added: 2,
  });
  const pack = readFileSync(join(screens, 'copy/fr.json'), 'utf8');
  expect(Object.entries(JSON.parse(pack) as object)).toEqual([
    ['Delete {0}?', 'Supprimer {0} ?'],
    ['Save', 'Enregistrer'],
  ]);
  expect(sheetFor(folder, 'web-screens', 'fr', false)).toEqual([]);
});
