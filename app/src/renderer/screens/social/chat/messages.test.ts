import { expect, test } from 'vitest';
import { readMessage } from '../records.ts';
import { isAllowed } from './attachments.ts';
import {
  countRecorded,
  latestUpdate,
  mergeMessages,
  pollDelay,
  proposalText,
  receiptText,
  systemText,
} from './messages.ts';

const actionOf = (action: object) => readMessage({ actions: [action] }).actions[0]!;

test.each([
  [{ type: 'comment', item_title: 'Bread' }, 'Note on "Bread"'],
  [{ type: 'comment', item_title: 'Bread', t_seconds: 0 }, 'Note on "Bread" at 0:00'],
  [{ type: 'add_rule' }, 'New rule in the brain'],
  [{ type: 'add_rule', effect: 'confirmed' }, 'A brain rule confirmed'],
  [{ type: 'set_stage', stage: 'review' }, '"the content" moved to In review'],
  [{ type: 'create_style', name: 'Calm' }, 'New style: Calm'],
  [{ type: 'set_stage', ok: false, error: 'stage_locked' }, 'Not done: The stage is locked'],
  [{ type: 'x', ok: false, error: 'new_code' }, 'Not done: Something did not work. Ask again in other words'],
  [{ type: 'something_new' }, ''],
])('the receipt %o reads "%s"', (action, text) => expect(receiptText(actionOf(action))).toBe(text));

test('proposals and facts', () => {
  const schedule = actionOf({
    type: 'propose_schedule',
    item_title: 'Bread',
    platform: 'tiktok',
    scheduled_at: '2026',
  });
  expect(proposalText(schedule)).toBe('Schedule "Bread" on TikTok, 2026');
  expect(proposalText(schedule, () => 'soon')).toBe('Schedule "Bread" on TikTok, soon');
  expect(proposalText(actionOf({ type: 'propose_approval', version_number: 2 }))).toBe(
    'Approve version 2 of "the content"',
  );
  const facts = (kind: string, more: object) =>
    systemText(readMessage({ kind, facts: { title: 'Bread', ...more } }));
  expect(facts('version_ready', { number: 2, source: 'mcp' })).toBe(
    'Version 2 of "Bread" arrived from Claude',
  );
  expect(facts('version_ready', { number: 2 })).toBe('Version 2 of "Bread" arrived');
  expect(facts('addressed', { number: 2, count: 3 })).toBe(
    'Claude marked 3 notes fixed in version 2 of "Bread"',
  );
  expect(facts('another', {})).toBe('');
});

const message = (id: string, created: string, more: object = {}) =>
  readMessage({ id, created_at: created, updated_at: created, ...more });

test('what was received replaces what was held, in the order of time', () => {
  const held = [message('a', '2026-01'), message('c', '2026-03', { state: 'pending', role: 'owner' })];
  const merged = mergeMessages(held, [message('c', '2026-03', { body: 'new' }), message('b', '2026-02')]);
  expect(merged.map(({ id, body }) => id + body)).toEqual(['a', 'b', 'cnew']);
  expect([pollDelay(held), pollDelay(merged)]).toEqual([2000, 15_000]);
  expect([latestUpdate(merged), latestUpdate([])]).toEqual(['2026-03', '']);
  const answer = { role: 'assistant', actions: [{ type: 'add_rule', ok: false }, { type: 'add_rule' }] };
  expect(countRecorded([message('d', '2026', answer), message('e', '2026', { role: 'assistant' })])).toBe(1);
});

test('pictures, videos and a few kinds of documents can be attached', () => {
  const files = ['a.heic image/heic', 'notes.MD ', 'list.csv ', 'run.exe application/x-msdownload', 'pdf '];
  const allowed = files.map((file) => {
    const [name = '', type = ''] = file.split(' ');
    return isAllowed({ name, type });
  });
  expect(allowed).toEqual([true, true, true, false, true]);
});
