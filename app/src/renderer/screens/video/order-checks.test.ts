import { expect, test } from 'vitest';
import { canMake, creditsAfter, missingFor, wrongReferences, type Priced } from './order-checks.ts';
import { readCredits, readModels, type Quote, type Reference } from './records.ts';
import { firstChoices } from './rules.ts';

const meta = readModels({ models: [{ id: 'film' }, { id: 'face', provider: 'heygen' }] });
const priced = (cents: number): Priced => ({ state: 'known', quote: { cents } as Quote });
const order = {
  meta,
  choices: { ...firstChoices(), model: 'film' },
  texts: { prompt: 'A loaf', story: '', clips: [], voiceStyle: '' },
  quote: priced(300),
  referencesChanging: 0,
  credits: readCredits({ spendable_cents: 300 }),
};
const face = { ...order.choices, model: 'face', avatarId: 'maya' };

test.each<[string, Partial<typeof order>, boolean]>([
  ['as it should be', {}, true],
  ['without words', { texts: { ...order.texts, prompt: ' ' } }, false],
  ['while it is priced', { quote: { state: 'loading' } }, false],
  ['without a price to be had', { quote: { state: 'unknown' } }, true],
  ['one cent short', { quote: priced(301) }, false],
  ['with references on their way', { referencesChanging: 1 }, false],
  ['with a face and no voice', { choices: face }, false],
  ['with both', { choices: { ...face, voiceId: 'v' } }, true],
])('an order %s', (_, more, may) => expect(canMake({ ...order, ...more }, false)).toBe(may));

test('an admin pays nothing', () => {
  const dear = { ...order, quote: priced(900) };
  expect([missingFor(dear, false), missingFor(dear, true), canMake(dear, true)]).toEqual([600, 0, true]);
});

test('a video is made with the references that were seen, and a voice needs a picture', () => {
  const [picture, voice] = [
    { url: '/a.png', type: 'image' },
    { url: '/a.mp3', type: 'audio' },
  ] as Reference[] as [Reference, Reference];
  expect([
    wrongReferences(order, [picture, voice], [picture, voice]),
    wrongReferences(order, [picture], [picture, voice]),
    wrongReferences(order, [voice], [voice]),
    wrongReferences({ meta, choices: face }, [voice], []),
  ]).toEqual([undefined, 'cr_vd_refs_changed', 'w:videoStudio.err.needImageForVoice', undefined]);
});

test('what there is to buy stays when an answer leaves it out', () => {
  const known = readCredits({ spendable_cents: 900, packs: [{ amount_cents: 1000, amount_usd: 10 }] });
  expect(creditsAfter(known, { spendable_cents: 600 })).toMatchObject({
    spendableCents: 600,
    packs: [{ cents: 1000 }],
  });
  expect(creditsAfter(known, { packs: [] }).packs).toEqual([]);
});
