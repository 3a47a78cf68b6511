import { expect, test } from 'vitest';
import { canDrop, placedAgents } from './reporting-lines.ts';

const managers = { low: 'mid', top: '', mid: 'top', orphan: 'gone', kid: 'orphan', a: 'b', b: 'a' };
const roster = Object.entries(managers).map(([id, manager_agent_id]) => ({ id, name: id, manager_agent_id }));

test('an agent whose manager is gone is a root, and a loop is not drawn', () => {
  const drawn = placedAgents(roster).map(({ id, depth, reports }) => `${id} ${depth} ${reports}`);
  expect(drawn).toEqual(['top 0 1', 'mid 1 1', 'low 2 0', 'orphan 0 1', 'kid 1 0']);
});

test.each([
  ['low', 'top', true],
  ['mid', '', true],
  ['a', 'top', true],
  ['top', '', false],
  ['mid', 'mid', false],
  ['mid', 'top', false],
  ['top', 'low', false],
  ['', 'top', false],
])('%s under "%s": %s', (dragId, targetId, allowed) => {
  expect(canDrop(roster, dragId, targetId)).toBe(allowed);
});
