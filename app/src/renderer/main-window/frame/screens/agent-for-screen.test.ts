import { expect, test } from 'vitest';
import type { Agent } from '../../../../shared/records/basics.ts';
import type { Department } from '../../../screens/registry.ts';
import { agentFor } from './agent-for-screen.ts';

const agent = (id: string, role = '', metadata: Agent['metadata'] = {}): Agent => ({
  id,
  name: id,
  role,
  metadata,
});
const tagged = (id: string, tag: string) => agent(id, '', { department_ids: ['other', tag] });

test.each<[string, Department[], Agent[], string | undefined]>([
  ['a tag before a role', ['sales'], [agent('a', 'Sales desk'), tagged('b', ' Sales ')], 'b'],
  ['a role in Hebrew', ['finance'], [agent('a', 'Baker'), agent('b', 'מנהלת כספים')], 'b'],
  [
    'the first department whole',
    ['support', 'sales'],
    [tagged('a', 'sales'), agent('b', 'Customer care')],
    'b',
  ],
  ['the second department', ['support', 'sales'], [agent('a', 'Baker'), tagged('b', 'sales')], 'b'],
  [
    'the marketing agent before a tag',
    ['marketing'],
    [tagged('a', 'marketing'), agent('b', '', { marketing_default: true })],
    'b',
  ],
  ['nobody', ['operations'], [agent('a', 'marketing'), { id: 'b', name: 'b' }], undefined],
])('%s', (_case, departments, agents, id) => {
  expect(agentFor(departments, agents)?.id).toBe(id);
});
