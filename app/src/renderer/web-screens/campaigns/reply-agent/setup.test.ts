import { expect, test } from 'vitest';
import {
  agentSetupFromAgent,
  composeChipText,
  isAgentSetupReady,
  isComposeChip,
  readQuickReply,
} from './setup.ts';

test('the agent’s setup is filled with what is known, and is ready once nothing is missing', () => {
  const state = agentSetupFromAgent(undefined, { audience: 'public', use_case: 'Replies' }, 'he');
  expect(state).toMatchObject({ audience: 'public', primary_channel: 'workspace', language: 'he' });
  const saved = {
    id: 'a',
    metadata: { behavior: { type: 'internal' }, onboarding: { use_case: 'Own', completed_at: 'x' } },
  };
  expect(agentSetupFromAgent(saved, { audience: 'public' }, 'en')).toMatchObject({
    ...{ audience: 'internal', use_case: 'Own', ready_to_finish: true },
  });
  const full = { ...state, call_handling: 'Call back' };
  const transfer = { ...full, selected_integrations: ['human_transfer'] };
  expect([state, full, transfer, { ...transfer, transfer_phone: '+1' }].map(isAgentSetupReady)).toEqual([
    ...[false, true, false, true],
  ]);
});

test('a quick reply such as “Something else:” is put before the typed text, only once', () => {
  const chip = readQuickReply({ label: 'Something else:' });
  expect([isComposeChip(chip), isComposeChip(readQuickReply({ label: 'Yes' }))]).toEqual([true, false]);
  expect(['', 'cakes', 'Something else: cakes'].map((typed) => composeChipText(chip, typed))).toEqual([
    ...['Something else: ', 'Something else: cakes', 'Something else: cakes'],
  ]);
});
