import { expect, test } from 'vitest';
import { S } from '../live-model/store.ts';
import { draftActs, keepDraft, saveDraft } from './drafts.ts';

test('refused messages stand in their order before what was written since, and take nothing of it away', () => {
  const [order, report] = ['Order', 'Report'].map((label) => ({ label, prompt: label }));
  saveDraft('omar', 'Thanks', order);
  keepDraft('omar', 'm1', 'Order the flour', report);
  keepDraft('omar', 'm2', 'Call the mill');
  expect(S.drafts.get('omar')).toBe('Order the flour\n\nCall the mill\n\nThanks');
  expect(draftActs.get('omar')).toBe(order);

  // the owner has changed the text that was put back
  saveDraft('omar', 'Order the flour today');
  keepDraft('omar', 'm3', 'Call the mill');
  expect(S.drafts.get('omar')).toBe('Call the mill\n\nOrder the flour today');
});
