import { expect, test } from 'vitest';
import {
  accessOf,
  allowedFor,
  DEFAULT_ACCOUNT,
  fitting,
  GROUPS,
  PRESETS,
  switchMode,
  toggleGroup,
} from './scopes.ts';

test('the selections have the sizes that the platform knows', () => {
  const sizes = [allowedFor('account'), allowedFor('app'), DEFAULT_ACCOUNT, PRESETS.read, PRESETS.build];
  expect(sizes.map(({ length }) => length)).toEqual([42, 25, 21, 15, 10]);
  expect([fitting(PRESETS.read, 'app').length, fitting(PRESETS.build, 'app').length]).toEqual([10, 9]);
});

test('a switch of the reach keeps what fits', () => {
  const forApp = switchMode(DEFAULT_ACCOUNT, 'app');
  expect(forApp).toHaveLength(18);
  expect(switchMode(forApp, 'account')).toEqual(forApp);
  expect(switchMode(allowedFor('app'), 'account')).toEqual(DEFAULT_ACCOUNT);
  expect(switchMode([], 'app')).toEqual(allowedFor('app'));
});

test('a partly ticked group is completed, a ticked one emptied', () => {
  const files = GROUPS.find(({ id }) => id === 'files')!;
  const whole = toggleGroup(['read', 'files:write'], files, 'app');
  expect(whole).toEqual(['read', 'files:write', 'files:read']);
  expect(toggleGroup(whole, files, 'app')).toEqual(['read']);
});

test.each([
  [['openid', 'email'], false, { level: 'none' }],
  [allowedFor('app'), true, { level: 'full' }],
  [['read', 'files:read'], false, { level: 'read' }],
  [
    ['read', 'files:write', 'payments:read', 'new'],
    false,
    { level: 'some', groups: ['core', 'payments', 'files'], others: 1 },
  ],
])('%j reads as its level', (scopes, isOneApp, access) => expect(accessOf(scopes, isOneApp)).toEqual(access));
