import { expect, test } from 'vitest';
import type { Choices } from '../choices.ts';
import { sessionFor } from './session-for.ts';

const choices: Choices = {
  mode: 'build',
  agent: 'omar',
  approvalMode: 'click',
  persona: 'sales',
  voice: 'sage',
};

test('an agent keeps its own instructions; the other calls get theirs, in the owner’s language', () => {
  expect(sessionFor({ ...choices, mode: 'agent' }, 'en')).toEqual({
    mode: 'agent',
    agent_id: 'omar',
    voice: 'sage',
    approval_mode: 'click',
  });
  for (const mode of ['build', 'chat'] as const)
    expect(sessionFor({ ...choices, mode }, 'en')).toMatchObject({
      mode,
      instructions: expect.stringContaining('אנגלית'),
    });
  expect(sessionFor(choices, 'en')).not.toHaveProperty('agent_id');
});
