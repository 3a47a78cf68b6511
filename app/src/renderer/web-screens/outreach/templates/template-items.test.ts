import { expect, test } from 'vitest';
import { readTemplate } from '../../messages/templates.ts';
import {
  componentsOfDraft,
  draftOfItem,
  filterTemplates,
  groupTemplateFamilies,
  hasMoreThanText,
  nameOfCopy,
  parseTemplateButtons,
  templateItems,
} from './template-items.ts';

const listed = (official: object[], local: object[] = []) =>
  templateItems({ official: official.map(readTemplate), local: local.map(readTemplate), email: [] });

test('the languages of one name are one row for each account, shown in the nearest language', () => {
  const items = listed(
    [
      { id: '1', name: 'news', language: 'pt_PT', waba_id: 'a' },
      { id: '2', name: 'news', language: 'en', waba_id: 'a' },
      { id: '3', name: 'news', language: 'pt_BR', waba_id: 'a' },
      { id: '4', name: 'news', language: 'en', waba_id: 'b' },
    ],
    [{ id: '5', name: 'news', language: 'en' }],
  );
  const preferred = (lang: string) => groupTemplateFamilies(items, lang).map((one) => one.preferred.raw.id);
  expect(preferred('pt-br')).toEqual(['3', '4', '5']);
  expect(preferred('pt')).toEqual(['1', '4', '5']);
  expect(preferred('he')).toEqual(['1', '4', '5']);
});

test('a filter names every status that means the same, and a search reads the message too', () => {
  const items = listed(
    [{ name: 'a', status: 'APPROVED', body_text: 'Fresh bread' }],
    [{ name: 'b', local_status: 'local_approval_required' }],
  );
  const found = (...how: [Parameters<typeof filterTemplates>[1], string]) =>
    filterTemplates(items, ...how).map(({ name }) => name);
  expect([found('pending', ''), found('official', ''), found('all', ' BREAD ')]).toEqual([
    ['b'],
    ['a'],
    ['a'],
  ]);
});

test('a template with a picture or cards goes as a whole; buttons have to be a list', () => {
  const picture = { type: 'HEADER', format: 'IMAGE', example: { header_url: ['https://a.example/a.png'] } };
  const [item] = listed([{ name: 'a', components: [picture, { type: 'BODY', text: 'Old' }] }]);
  const draft = { ...draftOfItem(item!), body_text: 'New' };
  expect(hasMoreThanText(draft)).toBe(true);
  expect(componentsOfDraft(draft, [])).toEqual({
    header_format: 'IMAGE',
    components: [picture, { type: 'BODY', text: 'New' }],
  });
  expect(hasMoreThanText({ ...draft, original: [{ type: 'HEADER', format: 'TEXT', text: 'Hi' }] })).toBe(
    false,
  );
  expect([parseTemplateButtons(''), parseTemplateButtons('{}')]).toEqual([[], undefined]);
  expect(() => parseTemplateButtons('[')).toThrow(SyntaxError);
  expect(['promo', 'promo_copy', 'promo_copy_2', ''].map(nameOfCopy)).toEqual([
    'promo_copy',
    'promo_copy',
    'promo_copy',
    'template_copy',
  ]);
});
