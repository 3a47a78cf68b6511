import { expect, test } from 'vitest';
import { firstEngine, readPhoneOptions, testCallBlocker } from './phone-options.ts';

const ready = readPhoneOptions({
  enabled: true,
  owner_phone: '+12125550100',
  numbers: ['+12125550142'],
  conversation_engine: 'realtime',
  conversation_engines: ['native', 'realtime'],
});
const profile = { enabled: true, published_id: 'rev-1' };

test.each([
  ['unsaved', { ...profile, published_id: '' }, true, undefined, ''],
  ['paused', { enabled: false, published_id: '' }, false, undefined, ''],
  ['unpublished', { ...profile, published_id: '' }, false, ready, '1'],
  [undefined, profile, false, undefined, ''],
  ['phone_off', profile, false, { ...ready, enabled: false, owner_phone: '' }, ''],
  ['no_owner_phone', profile, false, { ...ready, owner_phone: '' }, ''],
  ['no_line', profile, false, ready, ''],
  [undefined, profile, false, ready, '+12125550142'],
] as const)('the first thing in the way of a test call is %s', (blocker, agent, isDirty, options, line) => {
  expect(testCallBlocker(agent, isDirty, options, line)).toBe(blocker);
});

test('a test call starts with the usual engine, if that is offered', () => {
  expect(firstEngine(ready)).toBe('realtime');
  expect(firstEngine({ ...ready, conversation_engine: 'eleven_agents' })).toBe('native');
});
