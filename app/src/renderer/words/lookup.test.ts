import { afterEach, expect, test, vi } from 'vitest';
import { systemLanguage } from './language-choice.ts';
import { GENERATED, MASTERS, loadWords, setLang, t, tf } from './lookup.ts';

const root = { lang: '', dir: '' };
vi.stubGlobal('document', { documentElement: root });
afterEach(() => setLang('en'));

test('a word comes from the masters, then the translations, then English, and is never empty', async () => {
  await loadWords('fr');
  setLang('fr');
  expect(t('team_live_title')).toBe('Équipe en direct');
  GENERATED.fr = { close: 'Fermer', cancel: '' };
  expect(t('close')).toBe('Fermer');
  expect(t('cancel')).toBe('Cancel');
  expect(t('save')).toBe('Save');
  MASTERS.fr = { close: 'Clore' };
  expect(t('close')).toBe('Clore');
  expect(t('no_such_key' as 'close')).toBe('no_such_key');
});

test('the Persian title keeps its joiner', async () => {
  await loadWords('fa');
  setLang('fa');
  expect(t('overview_title')).toContain('کسب\u200cوکار');
});

test('on a Mac the texts name its keys', async () => {
  vi.stubGlobal('navigator', { platform: 'MacIntel' });
  vi.resetModules();
  const { t: onMac } = await import('./lookup.ts');
  expect(onMac('set_text_size_desc')).toBe('Also Cmd + and Cmd − anywhere in the app.');
});

test('placeholders are filled, those without a value stay', () => {
  expect(tf('loading_named', { name: 0 })).toBe('Loading: 0');
  expect(tf('loading_named', {})).toBe('Loading: {name}');
});

test('the page takes its language and direction from any tag', async () => {
  await loadWords('he-IL');
  const seen = ['he-IL', 'pt-PT', 'zh-TW', 'en_US', ''].map((tag) => {
    setLang(tag);
    return `${root.lang} ${root.dir} ${t('close')}`;
  });
  expect(seen).toEqual([
    'he rtl סגירה',
    'pt-br ltr Close',
    'zh ltr Close',
    'en_us ltr Close',
    'en ltr Close',
  ]);
});

test('the first language is the system’s when the app speaks it', () => {
  const seen = ['pt-PT', 'zh-TW', 'he', 'iw', undefined].map(systemLanguage);
  expect(seen).toEqual(['pt-br', 'zh', 'he', 'en', 'en']);
});
