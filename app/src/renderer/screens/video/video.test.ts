import { describe, expect, test, vi } from 'vitest';
import { isEmail } from '../../shared/mailbox.ts';
import { lifeOf } from '../host/life.ts';
import type { MakingContext } from '../kits/making/index.ts';
import { readJob, readModels, readPost, readReferences, type Access } from './records.ts';
import {
  factsLine,
  heldDuration,
  isOnlyInForm,
  money,
  reused,
  seconds,
  since,
  withModel,
  firstChoices,
} from './rules.ts';
import { openStudio } from './studio.ts';

test('lengths, times and sums', () => {
  expect([0, 59, 60, 75, -3].map(seconds)).toEqual(['0s', '59s', '1m', '1m 15s', '0s']);
  const now = Date.parse('2026-03-01T10:00:00Z');
  expect(since('2026-03-01T09:58:59', now)).toBe('1m 1s');
  expect([since('2026-03-01T10:00:30Z', now), since('soon', now)]).toEqual(['0s', '']);
  expect([money(), money(12.5)]).toEqual(['$0.00', '$12.50']);
});

test.each([
  ['a@b.co', true],
  ['a@b.co.il', true],
  ['a@b', false],
  ['a@b.', false],
  ['a@.b', false],
  ['a b@c.d', false],
  ['a@b@c.d', false],
])('%s is an address: %s', (text, is) => expect(isEmail(text)).toBe(is));

test('a length that the model doesn’t make becomes the nearest, the first of two', () => {
  const meta = readModels({
    models: [
      { id: 'a', durations: [5, 10] },
      { id: 'b', durations: [6, 10] },
      { id: 'c', duration_max: 12, resolutions: ['720p'] },
    ],
  });
  const [a, b, c] = meta.models as [never, never, never];
  expect([heldDuration(meta, a, 15), heldDuration(meta, b, 8), heldDuration(meta, c, 15)]).toEqual([
    10, 6, 12,
  ]);
  expect(withModel(firstChoices(), meta, c)).toMatchObject({ model: 'c', duration: 12, resolution: '720p' });
});

test('of many references four pictures and one voice sample stay, each once', () => {
  const picture = (url: string) => ({ url, type: 'file' });
  const voice = (url: string) => ({ url, type: 'audio' });
  const kept = readReferences([voice('v'), voice('w'), ...'aabcdef'.split('').map(picture), { url: '' }]);
  expect(kept.map(({ url }) => url).join('')).toBe('vabcd');
  expect(kept[1]).toEqual({ url: 'a', type: 'image', name: 'reference' });
});

test('reusing a clip-by-clip video restores its mode and length', () => {
  const job = readJob({
    model_id: 'seedance-2',
    duration: 45,
    long_prompt_mode: 'manual',
    long_summary: 'Day',
  });
  expect(reused(job, readModels())).toMatchObject({
    choices: { isLong: true, isManual: true, longDuration: 45, duration: 15 },
    texts: { prompt: 'Day' },
  });
  expect(factsLine(readJob({ model_id: 'm', duration: 5, resolution: '480p', cost_usd: 1 }), false)).toBe(
    'm · 5s · 480p · AUTO',
  );
  expect(readPost({ status: '' })).toBeUndefined();
});

test('a form counts as unsaved only if its texts are in no video yet', () => {
  const jobs = [readJob({ prompt: 'A loaf', long_prompt: '', voice_style: 'calm' })];
  const written = (prompt: string, clip = '') =>
    isOnlyInForm({ prompt, story: '', clips: ['', clip], voiceStyle: 'calm' }, jobs);
  expect([written(''), written('A loaf '), written('Two loaves'), written('A loaf', 'Steam')]).toEqual([
    ...[false, false],
    ...[true, true],
  ]);
});

describe('an ordered video', () => {
  const memory = new Map<string, unknown>();
  function open(calls: { get(path: string): unknown; post(path: string): unknown }) {
    const life = lifeOf(new AbortController().signal);
    const begun = (key: string, first: object) => memory.get(key) ?? (memory.set(key, first), first);
    const ctx = {
      ...{ ...life, alive: true, onLeave() {} },
      kept: (key: string) => memory.get(key),
      host: {
        ...{ ...life, begun, begunForAll: begun, begunAnywhere: begun },
        copyOf: (kind: string) => ({ id: kind, isRecord: false, name: () => kind }),
      },
      ...calls,
    } as unknown as MakingContext;
    const studio = openStudio(ctx, { isAdmin: true } as Access, () => {}, {} as HTMLElement);
    studio.state.texts.prompt = 'Bread';
    studio.state.quote = { state: 'unknown' };
    return studio;
  }
  const [old, ordered] = [
    { id: 'old', status: 'completed' },
    { id: 'new', status: 'pending' },
  ];
  function later() {
    let arrive = (_: object) => {};
    return {
      answer: new Promise<object>((resolve) => (arrive = resolve)),
      arrive: (it: object) => arrive(it),
    };
  }
  const ids = ({ state }: ReturnType<typeof open>) => state.jobs?.map(({ id }) => id);

  test('stays in the gallery when a list from before it comes late', async () => {
    const early = later();
    const lists = [early.answer, { jobs: [ordered, old] }];
    const studio = open({
      get: async (path) => (path.includes('/jobs') ? lists.shift() : {}),
      post: async () => ({ job: ordered }),
    });
    const reading = studio.loadJobs();
    await studio.generate();
    early.arrive({ jobs: [old] });
    await reading;
    expect(ids(studio)).toEqual(['new', 'old']);
  });

  test('isn’t ordered once more when the screen is left and opened again before the answer', async () => {
    const order = later();
    const post = vi.fn((_path: string) => order.answer);
    let jobs = [old];
    const calls = { get: async () => ({ jobs }), post };
    const ordering = open(calls).generate();
    const again = open(calls);
    again.start();
    await again.generate();
    expect(again.state.isGenerating).toBe(true);
    jobs = [ordered, old];
    order.arrive({ job: ordered });
    await ordering;
    await vi.waitFor(() => expect([again.state.isGenerating, ids(again)]).toEqual([false, ['new', 'old']]));
    expect(post.mock.calls.filter(([path]) => path.endsWith('/generate'))).toHaveLength(1);
  });
});
