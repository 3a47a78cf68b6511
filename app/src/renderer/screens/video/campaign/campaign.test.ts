import { expect, test, vi } from 'vitest';
import { copiesIn } from '../../../controls/working-copy.ts';
import { lifeOf } from '../../host/index.ts';
import { readJob, type Job } from '../records.ts';
import type { Studio } from '../studio.ts';
import { openCampaign } from './campaign.ts';
import { orderApproved } from './video-orders.ts';
import { conceptsToOrder, jobsByConcept, readConcept, withToldJobs } from './records.ts';

test('a concept that has a video, or one being made, isn’t ordered again', () => {
  const concepts = ['new', 'made', 'begun', 'failed', 'open'].map((id) =>
    readConcept({ id, status: id === 'open' ? undefined : 'approved' }),
  );
  const job = (campaign_concept_id: string, status: string) => readJob({ campaign_concept_id, status });
  const jobs = jobsByConcept(
    [
      job('made', 'completed'),
      job('made', 'failed'), // an earlier attempt at the same video
      job('begun', 'submitting'),
      job('failed', 'failed'),
      job('elsewhere', 'pending'),
    ],
    concepts,
  );
  expect(Object.keys(jobs)).toEqual(['made', 'begun', 'failed']);
  expect(conceptsToOrder(concepts, jobs).map(({ id }) => id)).toEqual(['new', 'failed']);
});

test.each([
  ['nothing', undefined, 'old completed'],
  ['the same', 'old pending', 'old completed'],
  ['one that failed', 'sent failed', 'old completed'],
  ['one on its way', 'sent submitting', 'sent submitting'],
])(
  'with %s known of a concept, the video in the log is taken, unless another one is on its way',
  (_, held, expected) => {
    const jobs = (text?: string): Record<string, Job> => {
      const [id, status] = text?.split(' ') ?? [];
      return text ? { rye: readJob({ id, status }) } : {};
    };
    expect(withToldJobs(jobs(held), jobs('old completed'))).toEqual(jobs(expected));
  },
);

test('a concept that is changed or rejected while videos are ordered isn’t ordered', async () => {
  const approved = (id: string, more = {}) =>
    readConcept({ id, title: id, status: 'approved', video_prompt: `${id} 1`, ...more });
  const work = {
    concepts: ['a', 'b', 'c', 'd'].map((id) => approved(id)),
    jobs: {},
    isOrdering: false,
    error: '',
  };
  const sent: string[] = [];
  const send = vi.fn(async ({ id, videoPrompt }: (typeof work.concepts)[number]) => {
    sent.push(videoPrompt);
    if (id === 'a') {
      work.concepts = [
        ...work.concepts.slice(0, 1),
        approved('b', { video_prompt: 'b 2' }),
        approved('c', { status: 'rejected' }),
        ...work.concepts.slice(3),
      ];
      await orderApproved(work, ways); // a second click while the orders are sent
    }
    if (id === 'd') throw new Error('no credit');
    return readJob({ id: `job ${id}`, status: 'pending' });
  });
  const place = (order: () => Promise<void>) => order().catch(() => {});
  const ways = {
    isShown: async () => true,
    place,
    send,
    sent: async () => {},
    changed: () => {},
    failed: () => 'There is no credit left.',
  };
  expect(await orderApproved(work, ways)).toBe(true);
  expect(sent).toEqual(['a 1', 'd 1']);
  expect(work).toMatchObject({
    jobs: { a: { id: 'job a' }, d: { status: 'failed' } },
    isOrdering: false,
    error: 'd: There is no credit left.',
  });
});

const inSight = { checkVisibility: () => true, querySelectorAll: () => [] } as unknown as HTMLElement;
const copyOf = (kind: string, id = '') => ({ id: `${kind}|${id}`, isRecord: !!id, name: () => kind });

test('the unsent message stays in the box when another campaign is opened, and is there only once', async () => {
  copiesIn(
    (id) => copyOf('campaign', id),
    () => {},
  ).set('message', { text: 'Half a thought' });
  const ctx = {
    ...{ alive: true, kept: () => undefined, onLeave() {}, every() {} },
    newest: lifeOf(new AbortController().signal).newest,
    begun: (_: string, first: object) => first,
    host: { begun: (_: string, first: object) => first, onLeave() {}, later() {}, copyOf },
    get: async () => ({}),
    post: () => Promise.reject(new Error('away')),
  };
  const studio = { ctx, failed: (failure: Error) => failure.message } as unknown as Studio;
  const { state, begin, open, send } = openCampaign(studio, inSight);
  begin();
  await open('rye');
  expect([state.work.id, state.text]).toEqual(['rye', 'Half a thought']);
  const sending = send();
  begin();
  expect(state.text).toBe('');
  await sending; // sending fails, which brings the text back
  expect([state.text, state.work.error]).toEqual(['Half a thought', '']);
  const again = send();
  state.text = 'The next';
  await again;
  expect(state.text).toBe('Half a thought\n\nThe next');
  // the owner sends a message while another campaign is being opened: the message's own campaign then stays open
  const opening = open('oats');
  await send();
  await opening;
  expect(state.work.id).toBe('');
});

test.each([
  ['its campaign', 'rye', []],
  ['another one', 'oats', ['no credit']],
])('a video that fails once the owner is back is told once where %s is open', async (_, opened, toasts) => {
  const [memory, toastFailure] = [{} as Record<string, object>, vi.fn()];
  let fail = (_: Error) => {};
  const post = vi.fn(() => new Promise((_, reject) => (fail = reject)));
  function visit() {
    const ends: (() => void)[] = [];
    const begun = (key: string, first: object) => (memory[key] ??= first);
    const ctx = {
      ...{ alive: true, kept: () => '', onLeave() {}, every() {}, begun, newest: () => () => () => true },
      absolute: String,
      host: { begun, toastFailure, onLeave: (end: () => void) => ends.push(end), later() {}, copyOf },
      get: async () => ({}),
      post,
    };
    const failed = (failure: Error) => failure.message;
    const studio = { ctx, failed, loadJobs() {} } as unknown as Studio;
    return { ...openCampaign(studio, inSight), leave: () => ends.forEach((end) => end()) };
  }
  const first = visit();
  const concepts = [readConcept({ id: 'a', title: 'Crust', status: 'approved' })];
  Object.assign(first.state.work, { id: 'rye', concepts });
  const filming = first.film();
  await vi.waitFor(() => expect(post).toHaveBeenCalled());
  first.leave();
  const second = visit();
  await second.open(opened);
  const painted = vi.fn();
  second.onPaint(painted);
  fail(new Error('no credit'));
  await filming;
  expect(toastFailure.mock.calls.map(([, text]) => text)).toEqual(toasts);
  expect(painted).toHaveBeenCalled();
  expect(second.state.work.error).toBe(toasts.length ? '' : 'Crust: no credit');
});
