import { expect, test } from 'vitest';
import { asksForOpenBusiness, lateBusinessIn } from './late-business.mjs';

test.each([
  ['at the start', 'async () => { await qv2OfOpenBusiness().send(await words()); }', false],
  [
    'once for all steps',
    'async () => { const own = qv2OfOpenBusiness(); await own.read(); await own.send(); }',
    false,
  ],
  ['after a wait', 'async () => { await read(); await qv2OfOpenBusiness().send(); }', true],
  [
    'for each of several',
    'async () => { for (const one of all) await qv2OfOpenBusiness().send(one); }',
    true,
  ],
  [
    'in a step handed on after a wait',
    'async () => { await read(); busy(() => qv2OfOpenBusiness().send()); }',
    true,
  ],
  ['in what follows a promise', '() => read().then(() => qv2OfOpenBusiness().send())', true],
  ['by its id after a wait', 'async () => { await read(); qv2In(businesses.selected).send(); }', true],
  [
    'beside a wait of its own',
    '() => { later(async () => { await read(); }); qv2OfOpenBusiness().send(); }',
    false,
  ],
])('the open business taken %s', (_, action, isLate) => {
  expect(lateBusinessIn('action.ts', `const act = ${action};`)).toEqual(isLate ? [1] : []);
});

test('only `session/` and a window beside the main one find out which business is open', () => {
  const ways = ['loadConfig().business_selections', 'await qv2.openBusiness()'];
  const asks = (file: string) => ways.map((text) => asksForOpenBusiness(`app/src/${file}.ts`, text));
  expect(asks('platform/request')).toEqual([true, true]);
  expect(asks('renderer/screens/host/platform-calls')).toEqual([true, true]);
  expect(asks('session/open-business')).toEqual([false, false]);
  expect(asks('renderer/launcher/agent-picker')).toEqual([false, false]);
});
