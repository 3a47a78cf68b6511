import { expect, test } from 'vitest';
import {
  choiceCombinations,
  combinations,
  configurationOf,
  defaultConfiguration,
  readConfiguration,
  toggled,
  varies,
} from './configuration.ts';
import { draftIn, fieldsOf, newDraft, whatIsMissing, writtenIn } from './draft.ts';
import { outcomesOf, readAutomation, readReadiness, readRun, runStatus } from './records.ts';
import { intervalOf, minutesOf } from './schedule.ts';

const group = (...image_ids: string[]) => ({ id: 'g', name: '', note: '', image_ids });

test('only groups with pictures count as something to vary', () => {
  const usual = defaultConfiguration('en');
  expect(combinations({ ...usual, reference_blocks: [group('a'), group('b'), group()] })).toBe(14);

  const plain = configurationOf({ goal: 'Bread', saved: {} }, 'en');
  expect([varies(usual), varies(plain)]).toEqual([true, false]);
  expect(varies({ ...plain, reference_blocks: [group('a'), group()] })).toBe(false);
  const mixed = { ...plain, reference_blocks: [group('a'), group('b')] };
  expect([varies(mixed), choiceCombinations(mixed)]).toEqual([true, 1]);
});

test('a draft comes back from its working copy as it was', () => {
  const draft = { ...newDraft('en'), id: 'a', notes: new Map([['n', 'Shorter']]) };
  const back = draftIn(fieldsOf(draft), 'a');
  expect(back).toEqual(draft);
  expect(writtenIn(back)).toBe(writtenIn(draft)); // compares JSON, so the order of the fields counts too
});

test('the last value of a choice stays, and a number is not its text', () => {
  expect([toggled([6], 6), toggled([6, 8], 6), toggled([6], '6')]).toEqual([[6], [8], [6, '6']]);
});

test('the brief of a slideshow becomes one value for each choice', () => {
  const from = (saved: object, language: string) =>
    configurationOf({ goal: '', saved: saved as Record<string, unknown> }, language).choices;
  expect(from({}, 'he')).toMatchObject({ language: ['he'], text_align: ['right'], with_graphics: [true] });
  expect(from({ language: 'fr', slide_count: '8', sales_bridge: 0 }, 'he')).toMatchObject({
    language: ['fr'],
    text_align: ['right'],
    slide_count: [8],
    sales_bridge: [false],
  });
});

test('a saved configuration keeps what this version doesn’t know, and gains no choices', () => {
  const read = readConfiguration({
    fixed: { goal: 'a', mood: 'b' },
    choices: { slide_count: [5], pace: [1] },
  });
  expect(read).toMatchObject({ fixed: { goal: 'a', mood: 'b' }, choices: { slide_count: [5], pace: [1] } });
  expect([read.choices.content_style, varies(read)]).toEqual([[], false]);
});

test.each([
  [10, 'minutes', 15, 15, 'minutes'],
  [90, 'minutes', 90, 90, 'minutes'],
  [2, 'hours', 120, 2, 'hours'],
  [0, 'days', 1440, 1, 'days'],
] as const)('every %i %s', (every, unit, minutes, shown, shownUnit) => {
  expect(minutesOf(every, unit)).toBe(minutes);
  expect(intervalOf(minutes)).toEqual({ every: shown, unit: shownUnit });
});

test('what is ready, what a run came to, and how all of them ended', () => {
  const { verifiedPhones, accounts } = readReadiness({
    whatsapp: { verified_recipients: ['+972 50-123', '97250123', ''] },
    zernio: { accounts: [{ account_id: 7 }, { account_id: 8, status: 'needs_reconnect' }] },
  });
  expect([verifiedPhones, accounts.map(({ id, isUsable }) => [id, isUsable])]).toEqual([
    ['97250123'],
    [
      ['7', true],
      ['8', false],
    ],
  ]);

  const target = (told: object) => readRun({ result: { publish_targets: [told] } }).targets[0]?.outcome;
  expect([
    target({ publication_state: 'canceled' }),
    target({ status: 'published', error: 'late' }),
    target({ publication_state: 'published', status: 'sent' }),
    target({ status: 'sent' }),
  ]).toEqual(['failed', 'failed', 'published', 'open']);
  expect([runStatus('resting'), runStatus('constructor'), runStatus('').word]).toEqual([
    { tone: '' },
    { tone: '' },
    'cr_gr_au_st_unknown',
  ]);

  const automation = readAutomation({ run_status_counts: { published: 2, publish_partial: 1, queued: 4 } });
  expect(outcomesOf(automation).map(({ count }) => count)).toEqual([3]);
});

test('an automation is saved once somebody approves, it can be sent, and its accounts are connected', () => {
  const ready = {
    whatsapp: { ready: true },
    template: { ready: true },
    zernio: { accounts: [{ account_id: 'a' }, { account_id: 'lost', status: 'needs_reconnect' }] },
  };
  const draft = newDraft('en');
  const missing = (told: object = {}) => whatIsMissing(draft, readReadiness({ ...ready, ...told }));
  expect(missing()).toBe('cr_gr_au_need_goal');
  draft.configuration.fixed.goal = 'Bread';
  expect(missing()).toBe('cr_gr_au_need_phone');
  draft.otherPhone = '050-123-4567';
  expect(missing({ whatsapp: {} })).toBe('cr_gr_au_sender_missing');
  expect(missing({ template: {} })).toBe('cr_gr_au_need_template');
  expect(missing()).toBe('cr_gr_au_pick_account');
  draft.destinations = ['a', 'lost'];
  expect(missing()).toBe('cr_gr_au_need_reconnect');
  draft.destinations = ['a'];
  expect(missing()).toBeUndefined();
});
