import { expect, test, vi } from 'vitest';
import { setLang } from './lookup.ts';
import { inOwnersLanguage } from './in-owners-language.ts';

vi.stubGlobal('document', { documentElement: {} });

test.each([
  ['en', { label_he: 'תשלומים', label_en: 'Payments' }, 'Payments'],
  ['he', { label_he: 'תשלומים', label_en: 'Payments' }, 'תשלומים'],
  ['de', { label_he: 'תשלומים', label_en: 'Payments', label_de: 'Zahlungen' }, 'Zahlungen'],
  ['de', { label_he: 'תשלומים', label_en: '' }, 'תשלומים'],
  ['de', { desc_en: 'Charge customers', label_en: 7 }, ''],
])('in %s, %o is called "%s"', (language, record, name) => {
  setLang(language);
  expect(inOwnersLanguage(record, 'label')).toBe(name);
});
