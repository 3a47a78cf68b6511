import { expect, test } from 'vitest';
import type { PageRecord } from './page/record/collect-page.ts';
import { absentDocuments, issuesOf, looksLikeSignIn, qualityOf, warningsOf } from './screen-evidence.ts';

const record = (more: object = {}) =>
  ({
    ...{ text: 'Orders', forms: [], frames: [] },
    quality: { broken_images: 0, unlabelled_canvases: 0, collector_truncated: false, truncated_options: 0 },
    ...more,
  }) as unknown as PageRecord;

test('a document that is missing or cut is reported, and only one without text counts as missing', () => {
  const records = [record({ frames: [{}, {}] }), record()];
  expect(absentDocuments(records)).toEqual([{ kind: 'embedded_documents_unavailable', count: 1 }]);
  expect(absentDocuments([record({ frames: [{}] }), record()])).toEqual([]);

  const top = { frameId: 0, result: { truncated: true } };
  const withoutFrame = (collector: string) =>
    issuesOf(collector, [top, { frameId: 3, result: null }], [0, 3]);
  expect(withoutFrame('swStyledDom')).toEqual([
    { kind: 'truncated_document', collector: 'swStyledDom', frameId: 0 },
    { kind: 'missing_document', collector: 'swStyledDom', frameId: 3 },
  ]);
  const looks = [...withoutFrame('swStyledDom'), ...withoutFrame('swA11yTree')];
  expect(qualityOf(records, looks)).toMatchObject({ text_documents: 2, complete: false });
  expect(qualityOf(records, [...looks, ...withoutFrame('swVisibleText')])).toMatchObject({
    ...{ documents_expected: 2, text_documents: 1 },
  });
});

test.each([
  ['nothing', {}, []],
  ['pictures that never came', { broken_images: 2 }, ['evidence_broken_images: 2 @ /orders']],
  ['a drawing without words', { unlabelled_canvases: 1 }, ['evidence_canvas_without_semantics: 1 @ /orders']],
  ['a list of choices that was cut', { truncated_options: 5 }, ['evidence_incomplete: /orders']],
])('a screen lacks %s', (_case, quality, warnings) => {
  const found = qualityOf([record({ quality: { ...record().quality, ...quality } })], []);
  expect(found.complete).toBe(!warnings.length);
  expect(warningsOf(found, '/orders')).toEqual(warnings);
});

test('a page that asks for a password and says little else is a sign-in', () => {
  const forms = [{ fields: [{ type: 'text' }, { type: 'password' }] }];
  expect(looksLikeSignIn(record({ forms }))).toBe(true);
  expect(looksLikeSignIn(record({ forms, text: 'Profile '.repeat(200) }))).toBe(false);
  expect(looksLikeSignIn(record({ forms: [{ fields: [{ type: 'text' }] }] }))).toBe(false);
});
