import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ApprovalView } from '../shared/records/approval.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import {
  answerCard,
  ask,
  cancelAll,
  connectSheet,
  currentState,
  pending,
  type SheetEvent,
} from './approval-sheet.ts';

const pageOf = (page: 'approval-sheet' | 'launcher') =>
  makeShellInMemory().openWindow({ title: '', width: 1, height: 1, page }).page;
const sheetPage = pageOf('approval-sheet');
let events: SheetEvent[];

const view = (more: Partial<ApprovalView> = {}): ApprovalView => ({
  agent_id: 'agent-maya',
  agent_name: 'Maya',
  kind: 'run_command',
  conversation_id: '',
  subject: 'make',
  remember: [],
  allow_bypass: false,
  ...more,
});
const headId = () => currentState().item?.id ?? '';
const told = () => events.map((event) => (event.type === 'count' ? event.count : event.type));

beforeEach(() => {
  vi.useFakeTimers();
  events = [];
  const nothing = () => {};
  connectSheet({
    host: { ready: () => false, send: nothing, reveal: nothing, isSender: () => false },
    corner: {
      show: async () => {},
      hide: nothing,
      send: nothing,
      isSender: (page) => page === sheetPage,
      askInDialog: async () => false,
    },
    attention: (event) => events.push(event),
  });
});
afterEach(() => {
  cancelAll();
  vi.useRealTimers();
});

test('only the first card can be answered, by a page that shows it, and each is armed by its own time', async () => {
  const first = ask(view());
  const second = ask(view());
  const id = headId();
  const allow = { choice: 'allow' };
  vi.advanceTimersByTime(449);
  expect(answerCard(sheetPage, id, allow)).toEqual({ ok: false, reason: 'not_armed' });
  vi.advanceTimersByTime(1);
  expect(answerCard(pageOf('launcher'), id, allow)).toEqual({ ok: false, reason: 'not_the_card' });
  expect(answerCard(sheetPage, id, allow)).toEqual({ ok: true });
  expect(await first).toEqual(allow);

  expect(answerCard(sheetPage, id, allow)).toEqual({ ok: false, reason: 'not_current' });
  expect(answerCard(sheetPage, headId(), allow)).toEqual({ ok: false, reason: 'not_armed' });
  cancelAll('signed_out');
  expect(await second).toEqual({ choice: 'cancelled', reason: 'signed_out' });
  expect(told()).toEqual([1, 'head', 2, 'head', 1, 0]);
});

const offering = view({
  remember: [{ id: 'folder', type: 'folder', folder: '/work', access: 'read' }],
  allow_bypass: true,
  protected_run: true,
});
const everything = { choice: 'allow', remember: 'folder', bypass_hours: 8, unprotected: true };

test.each([
  ['all that was offered', offering, everything, everything],
  ['nothing of what was not', view(), everything, { choice: 'allow' }],
  ['no other offer', offering, { choice: 'allow', remember: 'command' }, { choice: 'allow' }],
  [
    'a day of bypass at most',
    offering,
    { choice: 'allow', bypass_hours: 100 },
    { choice: 'allow', bypass_hours: 24 },
  ],
  ['no hours that are no number', offering, { choice: 'allow', bypass_hours: 'x' }, { choice: 'allow' }],
  ['no grant with a refusal', offering, { ...everything, choice: 'yes' }, { choice: 'deny' }],
  [
    '"never" on any card',
    view(),
    { choice: 'deny', remember: 'deny_rule' },
    { choice: 'deny', remember: 'deny_rule' },
  ],
  ['a refusal when it is nothing', view(), null, { choice: 'deny' }],
])('an answer carries %s', async (_name, card, given, carried) => {
  const answer = ask(card);
  vi.advanceTimersByTime(450);
  answerCard(sheetPage, headId(), given);
  expect(await answer).toEqual(carried);
});

test('cards behind the first run out or are withdrawn without disturbing it', async () => {
  void ask(view());
  const shown = currentState().item;
  const run = new AbortController();
  const withdrawn = ask(view(), { signal: run.signal });
  const expired = ask(view(), { expiresAt: Date.now() + 2000 });
  events = [];
  run.abort();
  vi.advanceTimersByTime(2000);
  expect([await withdrawn, await expired]).toEqual([{ choice: 'withdrawn' }, { choice: 'expired' }]);
  expect(currentState()).toEqual({ item: shown, waiting: 0 });
  expect(told()).toEqual([2, 'expired', 1]);
});

test('a card that is over before it is asked is never queued', async () => {
  expect(await ask(view(), { expiresAt: Date.now() - 1 })).toEqual({ choice: 'expired' });
  expect(await ask(view(), { signal: AbortSignal.abort() })).toEqual({ choice: 'withdrawn' });
  expect(events).toEqual([]);
});

test('a deadline beyond the reach of one timer is kept', async () => {
  const day = 86_400_000;
  const answer = ask(view(), { expiresAt: Date.now() + 40 * day });
  vi.advanceTimersByTime(39 * day);
  expect(pending()).toBe(1);
  vi.advanceTimersByTime(day);
  expect(await answer).toEqual({ choice: 'expired' });
});
