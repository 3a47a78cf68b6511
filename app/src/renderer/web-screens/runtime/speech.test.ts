import { expect, test, vi } from 'vitest';
import { makeCopyMatcher } from './copy-pack.ts';
import { buildEnglishTextIndex, englishTextTranslator } from './english-text.ts';
import { loadSpeech, speakHebrewOf } from './speech.ts';

test('a text is looked up as it stands in the code, then filled; an unknown one stays English', async () => {
  speakHebrewOf(async () => ({ default: { 'Delete {0} of {1}?': 'למחוק {0} מתוך {1}?' } }));
  const { say, t, localizeError } = await loadSpeech('iw');
  expect(say('Delete {0} of {1}?', ['{1} $&', 3])).toBe('למחוק {1} $& מתוך 3?');
  expect(say('Rename {name}', { name: 'toString' })).toBe('Rename toString');
  expect(say('toString')).toBe('toString');
  expect([t('common.cancel'), t('no.such.key')]).toEqual(['ביטול', 'no.such.key']);
  expect([localizeError('Delete 2 of 3?'), localizeError('12 contacts')]).toEqual([
    'למחוק 2 מתוך 3?',
    '12 אנשי קשר',
  ]);
  expect((await loadSpeech('la')).lang).toBe('en');
});

test('the platform’s sentences are known from the studio’s words, but not from those said only by their key', async () => {
  const { t, localizeError } = await loadSpeech('he');
  expect([t('studioTabs.generated.0022'), localizeError('✅ Route  saved ')]).toEqual([
    '✅ הנתיב נשמר',
    '✅ הנתיב נשמר ',
  ]);
  expect([t('meetings.title'), localizeError('Meetings and insights')]).toEqual([
    'פגישות ותובנות',
    'Meetings and insights',
  ]);
});

test('a word with a key that a language lacks shows in English', async () => {
  const { t } = await loadSpeech('de');
  expect(t('workspace.setup.close')).toBe('Schließen');
  expect(t('share.approve.body', { app: 'Backen' })).toBe("You've been invited to edit Backen.");
});

test('an amount keeps its order among Arabic letters, and a dollar sign its amount', async () => {
  const added = async (language: string) => (await loadSpeech(language)).say('Add ${0}', [10]);
  expect([await added('ar'), await added('en')]).toEqual(['إضافة \u2066$10\u2069', 'Add $10']);
});

test('the heaviest pattern of a pack wins, and white space around a text stays', () => {
  const match = makeCopyMatcher({
    Save: 'Speichern',
    '{0} contacts': '{0} Kontakte',
    '{0} contacts in this list': '{0} Kontakte in dieser Liste',
    'Add ${0} (now)': '{0} $ jetzt aufladen',
  });
  expect(
    ['  Save  ', 'Save now', '12 contacts in this list', 'Add $25 (now)', '12:30', null].map(match),
  ).toEqual([
    '  Speichern  ',
    undefined,
    '12 Kontakte in dieser Liste',
    '25 $ jetzt aufladen',
    undefined,
    undefined,
  ]);
});

const tables = {
  en: { a: 'Ready', b: 'Save  file', 'studio.status.n': 'Step {n} of {all}', same: 'OK' },
  he: { a: 'מוכן', b: 'שמירת קובץ', 'studio.status.n': 'שלב {n} מתוך {all}', same: 'OK' },
};
const translate = englishTextTranslator(buildEnglishTextIndex(tables), {});

test.each([
  [' Save file\n', ' שמירת קובץ\n'],
  ['✅ Ready', '✅ מוכן'],
  ['Ready →', 'מוכן →'],
  ['✅ Ready:', '✅ מוכן:'],
  ['Step 2 of 5', 'שלב 2 מתוך 5'],
  ['  Save failed (timeout) ', '  השמירה נכשלה (timeout) '],
  ['1 images', 'תמונה אחת'],
  ['3 image', '3 תמונות'],
  [
    'Image generated. 1 credit was used. 4 credits remaining',
    'התמונה נוצרה. נוצל קרדיט אחד. 4 קרדיטים נותרו.',
  ],
  ['OK', ''],
  ['Whatever a person wrote', ''],
])('in Hebrew "%s" is "%s"', (english, hebrew) => {
  expect(translate(english, 'he')).toBe(hebrew);
});

test('a pack that can’t be read leaves the screen in English', async () => {
  const told = vi.spyOn(console, 'error').mockImplementation(() => {});
  speakHebrewOf(() => Promise.reject(new Error('offline')));
  expect((await loadSpeech('he')).say('Anything')).toBe('Anything');
  expect(told).toHaveBeenCalledOnce();
});
