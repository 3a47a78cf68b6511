import { expect, test } from 'vitest';
import { S } from '../live-model/store.ts';
import { draftActs, keepDraft } from './drafts.ts';

test('a refused message stands before what was written since, and takes nothing of it away', () => {
  const [order, report] = ['Order', 'Report'].map((label) => ({ label, prompt: label }));
  keepDraft('omar', 'Order the flour', order);
  keepDraft('omar', 'Call the mill', report);
  expect(S.drafts.get('omar')).toBe('Call the mill\n\nOrder the flour');
  expect(draftActs.get('omar')).toBe(order);
});
