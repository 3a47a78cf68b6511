import { expect, test } from 'vitest';
import { threadRows } from './thread-rows.ts';

const said = (role: string, content: string, minute: number, metadata = {}) => ({
  id: content,
  role,
  content,
  created_at: `2026-01-05T10:${String(minute).padStart(2, '0')}:00`,
  metadata,
});
const shown = (hasEnded: boolean, ...messages: object[]) =>
  threadRows(messages as Record<string, unknown>[], hasEnded).map(({ text }) => text);

test('a word on the way goes once an answer follows it, or the work has ended', () => {
  const ask = said('user', 'ask', 1);
  const progress = said('assistant', 'looking', 2, { not_completion: true });
  const receipt = said('assistant', 'got it', 3, { not_completion: true, turn_status: 'received' });
  expect(shown(false, ask, progress, receipt)).toEqual(['ask', 'looking', 'got it']);
  expect(shown(true, ask, progress, receipt)).toEqual(['ask', 'got it']);
  expect(shown(false, ask, progress, receipt, said('assistant', 'answer', 4))).toEqual(['ask', 'answer']);
});

test('rows stand by their time, the same words once, and nothing that says nothing to the owner', () => {
  const rows = [
    said('assistant', 'second', 5),
    said('user', 'first', 1),
    said('system', 'internal', 2),
    said('system', 'approved', 6, { source: 'approval_decision_receipt' }),
    said('assistant', '', 7),
    { ...said('user', 'again', 8), id: 'a' },
    { ...said('user', 'again', 9), id: 'b' },
  ];
  expect(shown(false, ...rows)).toEqual(['first', 'second', 'approved', 'again']);
  expect(threadRows(rows, false).at(-1)?.id).toBe('b');
});
