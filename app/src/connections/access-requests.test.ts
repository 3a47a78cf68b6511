import { expect, test } from 'vitest';
import { normalize } from './access-requests.ts';

const two = [{ id: 1, label: 'Work', provider: 'calendar' }, { id: 'b' }];
const twoShown = [
  { id: '1', label: 'Work', provider: 'calendar' },
  { id: 'b', label: 'b', provider: '' },
];

test.each([
  [{ target: 'drive' }, { state: 'needs_connect', status: 'pending', label: 'drive', id: '', extra: {} }],
  [{ extra: 'no record' }, { extra: {}, available_instances: [] }],
  [{ extra: { reconnect_required: 1 } }, { state: 'needs_reconnect', reconnect_required: true }],
  [{ available_instances: two, extra: { reconnect_required: true } }, { state: 'needs_grant' }],
  [{ state: 'needs_reconnect', available_instances: two }, { state: 'needs_reconnect' }],
  [{ available_instances: 'x', extra: { available_instances: two } }, { available_instances: twoShown }],
  [{ available_instances: [], extra: { available_instances: two } }, { state: 'needs_connect' }],
  [
    { id: 7, reason: 'Own', label: null, extra: { reason: 'Other', label: 'Drive', run_id: 'r', id: 8 } },
    { id: '7', reason: 'Own', label: 'Drive', run_id: 'r' },
  ],
])('%j is read as %j', (row, view) => {
  expect(normalize(row)).toMatchObject(view);
});
