import { expect, test, vi } from 'vitest';
import { copiesIn } from '../../../controls/working-copy.ts';
import { readReport, type Review } from './cases.ts';
import { openReviews, withReview } from './reviews.ts';

const report = (revision = 1) =>
  readReport({ cases: [{ conversation_id: 'a', needs_attention: true, review: { revision, note: 'old' } }] });

function open(send: (id: string, review: Review) => Promise<Review>) {
  const placeOf = (id: string) => ({ id: `case|${id}`, isRecord: true, name: () => 'Avatars' });
  const drafts = copiesIn<Review>(placeOf, () => {});
  drafts.delete('a');
  const events = {
    drafted: vi.fn(),
    saved: vi.fn(),
    readNewer: vi.fn(async (): Promise<Review | undefined> => undefined),
  };
  return { drafts, events, reviews: openReviews(send, drafts, events) };
}

test('a review is sent once, and what is typed meanwhile stays a draft', async () => {
  const [one] = report().cases;
  const send = vi.fn(async (_: string, review: Review) => ({ ...review, revision: 2 }));
  const { drafts, events, reviews } = open(send);
  reviews.change(one!, { note: 'first' });
  const saves = [reviews.save(one!), reviews.save(one!)];
  reviews.change(one!, { note: 'second' });
  await Promise.all(saves);
  expect(send.mock.calls).toMatchObject([['a', { note: 'first' }]]);
  expect(events.saved).toHaveBeenCalledWith('a', expect.objectContaining({ revision: 2 }));
  expect([drafts.get('a')?.note, reviews.outcomeOf('a'), reviews.isHeld('a')]).toEqual([
    'second',
    'saved',
    true,
  ]);
});

test.each([
  ['stale_revision', 'stale', 1],
  ['server_error', 'saveError', 0],
])('after "%s" the draft stays, and the outcome is "%s"', async (code, outcome, reads) => {
  const [one] = report().cases;
  const { drafts, events, reviews } = open(() => Promise.reject(new Error(code)));
  reviews.change(one!, { note: 'mine' });
  await reviews.save(one!);
  expect([reviews.outcomeOf('a'), events.readNewer.mock.calls.length]).toEqual([outcome, reads]);
  const [other] = report(5).cases;
  reviews.keepDraft(other!);
  expect(drafts.get('a')).toMatchObject({ note: 'mine', revision: 5 });
  reviews.discardDraft(other!);
  expect([drafts.ids().length, reviews.isHeld('a'), reviews.nowOf(other!).note]).toEqual([0, false, 'old']);
});

test('a save without an answer is looked up, and counts as unsure if it isn’t found', async () => {
  const [one] = report().cases;
  const { events, reviews } = open(() =>
    Promise.reject(Object.assign(new Error('cut'), { code: 'NO_ANSWER' })),
  );
  reviews.change(one!, { note: 'mine' });
  await reviews.save(one!);
  expect(reviews.outcomeOf('a')).toBe('unsure');
  events.readNewer.mockResolvedValue({ ...one!.review, note: 'mine', revision: 2 });
  await reviews.save(one!);
  expect(reviews.outcomeOf('a')).toBe('saved');
});

test('our own earlier save whose answer was lost doesn’t count as somebody else’s change', async () => {
  const [one] = report().cases;
  let held = one!.review;
  let isLost = true;
  const { events, reviews } = open(async (_, review) => {
    if (review.revision !== held.revision) throw new Error('stale_revision');
    held = { ...review, revision: held.revision + 1 };
    if (isLost) throw new Error('No answer came');
    return held;
  });
  events.readNewer.mockImplementation(async () => held);
  reviews.change(one!, { note: 'She calls back' });
  await reviews.save(one!);
  isLost = false;
  await reviews.save(one!);
  expect([reviews.outcomeOf('a'), held]).toMatchObject(['saved', { revision: 2 }]);

  isLost = true;
  reviews.change({ ...one!, review: held }, { note: 'Monday' });
  await reviews.save({ ...one!, review: held });
  isLost = false;
  reviews.change(one!, { note: 'Monday at nine' });
  await reviews.save(one!);
  expect([reviews.outcomeOf('a'), held.note]).toEqual(['saved', 'Monday at nine']);
});

test('a closed case needs no attention any more', () => {
  const [one] = report().cases;
  expect(withReview(report(), 'a', { ...one!.review, status: 'closed' }).totals.needsAttention).toBe(0);
  expect(withReview(report(), 'a', one!.review).totals.needsAttention).toBe(1);
});
