import { expect, test } from 'vitest';
import { listIn } from '../host/readers.ts';
import { mayChoose, mayPropose, readProposal, readTender } from './tenders.ts';

test.each([
  // the columns: state of the tender, whether the owner posted it, state of the proposal; then what is expected:
  // whether the owner may propose, and may choose
  ['open', false, 'submitted', true, false],
  ['open', true, 'submitted', false, true],
  ['selecting', false, 'submitted', false, false],
  ['selecting', true, 'submitted', false, true],
  ['open', true, 'rejected', false, false],
  ['completed', true, 'submitted', false, false],
])('a tender that is %s (own: %s) with a %s proposal', (status, is_owner, state, proposes, chooses) => {
  const tender = readTender({ status, is_owner });
  expect([mayPropose(tender), mayChoose(tender, readProposal({ status: state }))]).toEqual([
    proposes,
    chooses,
  ]);
});

test('answers of any shape are read', () => {
  expect([[1], { tenders: [1] }, { other: [1] }, null].map((answer) => listIn(answer, 'tenders'))).toEqual([
    [1],
    [1],
    [],
    [],
  ]);
  expect(readTender({ features: 'one', deadline: null, proposals: [{}, {}] })).toMatchObject({
    features: [],
    deadline: '',
    budget: 0,
    proposal_count: 2,
  });
  expect(readTender({ proposal_count: 0, proposals: [{}] }).proposal_count).toBe(0);
});
