import { expect, test } from 'vitest';
import { readMatrix } from './matrix.ts';
import { chooseHandler, countOf, nothingStaged, stillStaged, toggle } from './staged-changes.ts';

const matrix = (more: object = {}) =>
  readMatrix({
    agents: [{ id: 1, name: 'Ann' }, { id: 'b' }],
    capabilities: [{ key: 'mail', risk: 'odd' }],
    cap_state: { 1: { mail: true } },
    groups: [{ jid: 'g', handler_agent_id: 'gone' }],
    connection_instances: [{ id: 'c', granted_agent_ids: [1] }],
    ...more,
  });

test('a second click takes a change back, and choosing the current handler is no change', () => {
  const staged = nothingStaged();
  toggle(staged.capabilities, '1', 'mail', true);
  toggle(staged.grants, 'c', 'b', false);
  chooseHandler(staged, 'g', 'b', 'gone');
  expect([countOf(staged), staged.capabilities]).toEqual([3, { 1: { mail: false } }]);
  toggle(staged.capabilities, '1', 'mail', true);
  toggle(staged.grants, 'c', 'b', false);
  chooseHandler(staged, 'g', 'gone', 'gone');
  expect(staged).toEqual(nothingStaged());
});

test('unsaved changes are kept after reading again if they still differ', () => {
  const staged = {
    capabilities: { 1: { mail: false, dropped: true } },
    groups: { g: 'b', left: 'b' },
    grants: { c: { b: true, 1: false }, gone: { b: true } },
  };
  const fresh = matrix({ connection_instances: [{ id: 'c', granted_agent_ids: ['b', 1] }] });
  expect(stillStaged(staged, fresh)).toEqual({
    capabilities: { 1: { mail: false } },
    groups: { g: 'b' },
    grants: { c: { 1: false } },
  });
});
