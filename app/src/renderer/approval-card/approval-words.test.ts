import { expect, test } from 'vitest';
import type { PendingApproval } from '../../shared/records/waiting.ts';
import { approvalBelongsHere, approvalParts, approvalTool, mayBeStanding } from './approval-words.ts';

type Fields = Omit<PendingApproval, 'id'>;
const long = 'x'.repeat(91);

test.each<[Fields, string, string]>([
  [{ _human: 'Line', action: { _human: { title: 'Pay — now', summary: 'All' } } }, 'Pay — now', 'All'],
  [{ _human: 'Pay — 20 — today', metadata: { approval_preview: 'Preview' } }, 'Pay', '20 — today'],
  [{ metadata: { approval_preview: `${long} — rest` } }, `${long} — rest`, ''],
  [{ _human: {}, action: { description: ' — rest' } }, ' — rest', ''],
  [{ _human: 'Pay \u202e001 — to \u202eanaD' }, 'Pay ‹202E›001', 'to ‹202E›anaD'],
  [{ tool: 'email.send' }, 'Approval needed', ''],
])('the words of %j', (fields, title, detail) => {
  expect(approvalParts({ id: 'a', ...fields })).toEqual({ title, detail });
});

test.each<[Fields, boolean]>([
  [{}, true],
  [{ action: { _approval_context: { conversation_id: 'here' } }, conversation_id: 'other' }, true],
  [{ _context: { conversation_id: 'other' } }, false],
  [{ _context: { conversation: { id: 'other' } } }, false],
])('whether %j belongs into the open conversation', (fields, belongs) => {
  expect(approvalBelongsHere({ id: 'a', ...fields }, 'here')).toBe(belongs);
});

test('neither a payment nor an unknown tool is approved for good', () => {
  const tools = [' payments.charge ', undefined, 'email.send'];
  const offered = tools.map((tool) => mayBeStanding(approvalTool({ id: 'a', action: { tool } })));
  expect(offered).toEqual([false, false, true]);
});
