import { expect, test } from 'vitest';
import { speechOf } from '../../runtime/speech.ts';
import {
  defaultCampaignConfig,
  faultOf,
  linesOf,
  readFigure,
  readWeight,
  withDay,
  withNewOutcome,
  withNewVariant,
} from './campaign-form.ts';
import { readConfig, readOptions } from './records.ts';

const english = speechOf('en');
const voice = { provider: 'p', model: 'm', voice: 'noa', label: 'Noa', pace: 1.05 };
const newCampaign = (options: object, speech: Parameters<typeof defaultCampaignConfig>[0] = english) =>
  defaultCampaignConfig(speech, readOptions(options));

test.each([
  [{ capacity: { lines: 2 } }, 2],
  [{ capacity: { lines: 8 } }, 5],
  [{}, 5],
])('a new campaign with the options %j has %i parallel calls', (options, lines) => {
  expect(newCampaign(options).max_concurrent).toBe(lines);
});

test('only a Hebrew campaign starts with a speaking voice', () => {
  const options = { speech_voices: [voice], numbers: ['+1', '+2'] };
  const { agent, caller_numbers } = newCampaign(options);
  expect([agent.speech, caller_numbers]).toEqual([null, ['+1']]);
  const { label: _, ...choice } = voice;
  expect(newCampaign(options, { ...english, lang: 'he' }).agent.speech).toEqual(choice);
});

test('versions share the weight equally, and a new one takes the id of a removed one', () => {
  let { variants } = newCampaign({});
  const weights = [variants.map(({ weight }) => weight)];
  for (let more = 0; more < 4; more++) {
    variants = withNewVariant(variants);
    weights.push(variants.map(({ weight }) => weight));
  }
  expect(weights).toEqual([[100], [50, 50], [33, 33, 33], [25, 25, 25, 25], [25, 25, 25, 25]]);
  expect(withNewVariant(variants.toSpliced(1, 1)).map(({ id }) => id)).toEqual(['a', 'c', 'd', 'b']);
});

test('an outcome gets a number that no other has', () => {
  const { outcomes } = newCampaign({});
  const [fifth, sixth] = [withNewOutcome(outcomes), [...outcomes, { id: 'o6', label: '', success: false }]];
  expect([fifth, withNewOutcome(sixth)].map((all) => all.at(-1)?.id)).toEqual(['o5', 'o7']);
});

test('the last day of a time window can’t be removed', () => {
  const window = { days: [0], start: '10:00', end: '18:00' };
  expect(withDay(window, 0).days).toEqual([0]);
  expect(withDay(withDay(window, 4), 0).days).toEqual([4]);
});

test('typed numbers are kept within their limits, and an empty field gets the default', () => {
  expect(['0', '', '150', '50'].map(readWeight)).toEqual([1, 1, 100, 50]);
  expect(['0.5', '0,5', '0', 'x'].map((text) => readFigure('calls_per_second', text))).toEqual([
    0.5, 0.5, 1, 1,
  ]);
  expect([readFigure('retry_after_minutes', ''), readFigure('budget_usd', '-3')]).toEqual([5, 0]);
  expect(['', '1,000', '$500', '1.000'].map((text) => readFigure('budget_usd', text))).toEqual([
    0,
    1000,
    500,
    undefined,
  ]);
  expect(linesOf(' One \n\n  Two')).toEqual(['One', 'Two']);
});

test('the first setting from the top that can’t be saved is named', () => {
  const { agent, ...first } = newCampaign({});
  const ready = { ...first, name: 'A', agent: { ...agent, business_name: 'B', goal: 'C' } };
  const fault = (change: object, asksForCallback = false) =>
    faultOf({ ...ready, ...change }, asksForCallback, english.say)?.path;
  expect(fault({})).toBeUndefined();
  expect(fault({ name: ' ', max_attempts: 9 })).toBe('name');
  expect(fault({ outcomes: withNewOutcome(ready.outcomes) })).toBe('outcomes.4');
  expect(fault({}, true)).toBe('agent.callback_number');
  expect(fault({ calls_per_second: 0.3 })).toBeUndefined();
  expect(fault({ calls_per_second: 0.35 })).toBe('calls_per_second');
  expect(fault({ max_concurrent: 501 })).toBe('max_concurrent');
});

test('settings that this form doesn’t know go back as they came', () => {
  const config = { ...newCampaign({}), later: { a: 1 } };
  expect(readConfig(structuredClone(config))).toEqual(config);
});
