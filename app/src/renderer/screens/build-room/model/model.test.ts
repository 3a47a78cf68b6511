import { describe, expect, test } from 'vitest';
import { safeArtifact, safeLink } from './artifact.ts';
import { jobEvent, readJob } from './child-job.ts';
import { eventMessage, eventTitle, inOwnersWords } from './event-words.ts';
import { listResults, resultReader, revisionOf, buildOf } from './result.ts';
import { advance, isSettled, readEvent, type RunState } from './room-event.ts';
import { progressOf, statusOf } from './status.ts';
import { buildView, shownCards, turnPhrase, withEvents, type WorkCard } from './work-cards.ts';

const event = (type: string, more = {}) => readEvent({ event_type: type, ...more });
const cardsOf = (...events: object[]) =>
  withEvents(
    [],
    events.map((one) => inOwnersWords(readEvent(one))),
  );
const first = (cards: WorkCard[]) => cards[0]!;

test.each([
  ['Run.Completed', '', 'completed'],
  ['run-completed', 'running', 'completed'],
  ['run_cancel_requested', '', 'running'],
  ['tool_error', 'failed', 'running'],
  ['tool_needs_connection', '', 'awaiting_input'],
  ['delegation_waiting_for_approval', '', 'awaiting_approval'],
  ['agent_flow_step_skipped', '', 'running'],
  ['agent_goal_cancelled', '', 'cancelled'],
  ['agent_event', 'Done', 'completed'],
  ['agent_event', 'in-progress', 'running'],
  ['agent_event', 'dead', 'attention'],
  ['something_new', '', 'unknown'],
])('the type %s with the status "%s" is %s', (type, status, wanted) => {
  expect(statusOf(status, type)).toBe(wanted);
});

test('an event that needs attention has that status, and a run that lets the owner write has the status “waiting”', () => {
  expect(event('run_completed', { metadata: { requires_attention: true } })).toMatchObject({
    status: 'attention',
    terminal: true,
  });
  const released = (turn_released: unknown) =>
    event('run_state', { status: 'pending', metadata: { turn_released } });
  expect(released(1)).toMatchObject({ status: 'waiting', releasesTurn: false });
  expect(released(true)).toMatchObject({ status: 'waiting', releasesTurn: true });
});

test.each([
  ['45%', 45],
  ['150', 100],
  [-3, 0],
  ['abc', undefined],
  ['', undefined],
  [{ current: 3, total: 4 }, 75],
  [{ current: 3, total: 0 }, undefined],
  [0.5, 0.5],
])('the progress %j is %s', (given, wanted) => expect(progressOf(given)).toBe(wanted));

test('only web addresses and paths of the platform are links', () => {
  const good = ['HTTPS://a.example/x', '/apps/a', 'photo.png'];
  const bad = ['//a.example', 'javascript:alert(1)', 'mailto:a@b', '/a\\b', '/a\nb', ''];
  expect(good.map(safeLink)).toEqual(good);
  expect(bad.map(safeLink).join('')).toBe('');
  expect(safeArtifact({ id: 1, url: 'javascript:x' }, '/safe')).toEqual({ id: 1, url: '/safe' });
});

test('an event is read in either spelling, and speech keeps its blanks', () => {
  const odd = {
    type: 'tool.started',
    metadata: { runId: 'r', approvalId: 'a', createdAt: '2026-01-01T00:00:00' },
  };
  expect(readEvent(odd)).toMatchObject({ type: 'tool_started', runId: 'r', approvalId: 'a', ownId: '' });
  expect(readEvent(odd).id).toBe('r:a:tool_started:2026-01-01T00:00:00');
  expect(event('assistant_delta', { message: ' world' }).message).toBe(' world');
  expect(event('note', { message: ' done ' }).message).toBe('done');
  expect(readEvent({}, 'run_failed')).toMatchObject({ type: 'run_failed', status: 'failed' });
});

test('a title says what a tool does, and a message speaks only where it is for the owner', () => {
  expect(eventTitle(event('tool_started', { metadata: { tool: 'web.search' } }))).toBe(
    'Web search · In progress',
  );
  expect(eventTitle(event('tool_started'))).toBe('Using tools');
  expect(eventTitle(readEvent({ status: 'ok' }, 'run_failed'))).toBe('Done');
  expect(eventMessage(event('run_failed', { message: 'dependency_unmet' }))).toMatch(/^Not started/);
  expect(eventMessage(event('run_failed', { message: 'a\tb\n\n c' }))).toBe('a b c');
  expect(eventMessage(event('tool_started', { message: 'inner' }))).toBe('');
});

test('a run waits until its own question is answered, and ignores questions after its end', () => {
  const run = (...events: [string, object?][]) =>
    events.reduce<RunState>((state, [type, more]) => advance(state, event(type, more)), {});
  const ask: [string, object] = ['approval_requested', { approval_id: 'a' }];
  expect(isSettled(run(ask, ['approval_approved', { approval_id: 'b' }]))).toBe(true);
  expect(isSettled(run(ask, ['approval_approved', { approval_id: 'a' }]))).toBe(false);
  expect(run(['run_completed'], ask).asked).toBeUndefined();
});

describe('the cards of work', () => {
  const ask = { id: '1', event_type: 'approval_requested', approval_id: 'a', run_id: 'r', title: 'Send it' };

  test('a waiting run and its request are one card, and a decided request isn’t asked again', () => {
    const asked = cardsOf({ id: '0', event_type: 'awaiting_approval', run_id: 'r' }, ask);
    expect(asked).toMatchObject([{ id: 'approval:a', status: 'awaiting_approval', subject: 'Send it' }]);
    const decided = withEvents(asked, [inOwnersWords(event('approval_rejected', { approval_id: 'a' }))]);
    expect(first(withEvents(decided, [inOwnersWords(readEvent({ ...ask, id: '9' }))])).status).toBe(
      'rejected',
    );
  });

  test('a card that has ended stays so until it asks again, and keeps eight steps', () => {
    const steps = Array.from({ length: 9 }, (_, at) => ({
      id: `s${at}`,
      event_type: 'task_progress',
      delegation_id: 'd',
    }));
    const ended = cardsOf(...steps, {
      event_type: 'delegation_completed',
      delegation_id: 'd',
      terminal: true,
      id: 'e',
    });
    expect(first(ended)).toMatchObject({ status: 'completed', terminal: true });
    expect(first(ended).steps.map(({ id }) => id)).toEqual(['s2', 's3', 's4', 's5', 's6', 's7', 's8', 'e']);
    const later = (type: string) =>
      first(withEvents(ended, [inOwnersWords(event(type, { delegation_id: 'd' }))])).status;
    expect(later('delegation_started')).toBe('completed');
    expect(later('delegation_waiting_for_input')).toBe('awaiting_input');
  });

  test('the manager’s own work has a card only if it failed; otherwise its last step is shown as a line', () => {
    const working = cardsOf({
      event_type: 'tool_started',
      run_id: 'r',
      metadata: { tool: 'web.search' },
      created_at: '1',
    });
    expect(shownCards(working)).toEqual([]);
    expect(turnPhrase(working, 0)).toBe('Web search');
    expect([turnPhrase([], 14_999), turnPhrase([], 15_000)]).toEqual(['', 'This is taking a little longer']);
    expect(shownCards(cardsOf({ event_type: 'run_failed', run_id: 'r' }))).toHaveLength(1);
  });
});

describe('a job', () => {
  const cardOf = (answer: object) =>
    first(withEvents([], [jobEvent(readJob({ id: 'j', kind: 'generation', ...answer }))]));

  test.each([
    [{ status: 'running', done: true }, 'completed', true],
    [{ status: 'running', terminal: true, requires_attention: true }, 'attention', true],
    [{ status: 'strange' }, 'running', false],
    [{ status: 'queued' }, 'queued', false],
  ])('that answers %j is %s', (answer, status, terminal) => {
    expect(cardOf(answer)).toMatchObject({ id: 'job:j', status, terminal });
  });

  test('is told once for each reading that differs, if only in its end', () => {
    const id = (status: string) => jobEvent(readJob({ id: 'j', version: 10, status })).id;
    expect(id('running')).toBe(id('running'));
    expect(id('running')).not.toBe(id('dead'));
  });

  test('tells its failure and its progress', () => {
    expect(readJob({ errors: ['boom'], message: 'x' }).detail).toBe('boom');
    expect(readJob({ error: { message: 'm' } }).detail).toBe('m');
    expect(cardOf({ latest_event: { current: 2, total: 8 } }).progress).toBe(25);
  });

  test('that ended badly is never called ready', () => {
    const state = (status: string) => buildView(cardOf({ status, done: true, error: 'Half of it' }));
    expect(state('completed')).toMatchObject({ state: 'done', title: 'Your app is ready' });
    expect(state('dead')).toMatchObject({ state: 'troubled', detail: 'Half of it' });
    expect(state('completed_with_errors')?.state).toBe('troubled');
    expect(state('cancelled')?.state).toBe('failed');
  });
});

describe('a result', () => {
  const origin = 'https://platform.example';
  const results = resultReader(origin);
  const at = (address: string) => results.at(address, '');
  const draft = `acd_${'0a'.repeat(16)}`;

  test.each([
    ['/apps/app_1/editor?x=1', 'product', '/apps/app_1/preview'],
    ['/apps/app_1/preview/about', 'product', '/apps/app_1/preview/about'],
    ['/studio/app_9', 'product', '/apps/app_9/preview'],
    ['/studio/other', 'link', '/studio/other'],
    ['/content/a.png', 'product', '/content/a.png'],
    ['/x/a.MP4', 'video', '/x/a.MP4'],
    [`/audiences/campaigns?draft=${draft}`, 'campaign_draft', `/audiences/campaigns?draft=${draft}`],
    [
      `/audiences/campaigns?draft=${draft.toUpperCase()}`,
      'product',
      `/audiences/campaigns?draft=${draft.toUpperCase()}`,
    ],
    ['https://other.example/content/a.png', 'image', ''],
  ])('%s is a %s at "%s"', (address, kind, path) => expect(at(address)).toMatchObject({ kind, path }));

  test('is no script, no address with a password and nothing with a backslash', () => {
    const bad = [
      'javascript:alert(1)',
      'https://a:b@c.example',
      '//c.example',
      '/a\\b',
      'data:text/html,x',
      '',
    ];
    expect(bad.map(at)).toEqual(bad.map(() => undefined));
  });

  test('is known by what tells it from others, not by what only tracks', () => {
    expect(at('/brain?utm=1&id=b&draft=a#part')?.key).toBe(`${origin}/brain?draft=a&id=b`);
    expect(at('/apps/a/editor')?.key).toBe(at('/apps/a/preview')?.key);
  });

  test('has the revision of its last whole build, and the state of the last one', () => {
    const build = (id: string, status: string, at: string) =>
      jobEvent(readJob({ id, status, updated_at: at, artifact_url: '/apps/a/preview' }));
    const cards = withEvents(
      [],
      [
        build('two', 'completed', '2026-01-02'),
        build('one', 'completed', '2026-01-01'),
        build('three', 'failed', '2026-01-03'),
      ],
    );
    const made = cards.map(results.of);
    const app = made[0]!.result!;
    expect(revisionOf(app, made)).toBe('two');
    expect(buildOf(app, made)?.state).toBe('failed');
    expect(listResults(made, [app])).toHaveLength(1);
  });
});
