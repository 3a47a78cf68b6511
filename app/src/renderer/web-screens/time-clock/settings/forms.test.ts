import { expect, test, vi } from 'vitest';
import { setLang } from '../../../words/lookup.ts';
import { employeeBody, employeeFormValues } from '../employees/employee-form.ts';
import { readRules, readSettings } from '../records.ts';
import { weekOrder, weekStartOf } from '../work-rules.ts';
import { placeBody, placeToForm } from './place-form.ts';
import { formToRules, nextTier, rulesToForm, type TierTexts } from './rules-form.ts';
import { settingsBody, settingsToForm, withFirstRules } from './settings-form.ts';

const firstVisit = readSettings({ exists: false });
const israel = readSettings({ ruleset: 'il', rules_json: '{"rest_days":[5,4]}' });

test('rules come back as they went in, with a decimal comma too, and not when one can’t be read', () => {
  const form = rulesToForm(readRules({ weekly_hours: 42, daily_tiers: [[8.6, 1.3333]] }));
  expect([form.weekly_rate, form.rest_day_rate, form.daily_tiers]).toEqual([
    '150',
    '100',
    [['8.6', '133.33']],
  ]);
  const typed = formToRules({
    ...form,
    rest_day_tiers: [['8,5', '133,33']],
    weekly_hours: '',
    max_daily_hours: '0',
  });
  expect(typed).toMatchObject({ rest_day_tiers: [[8.5, 1.3333]], weekly_hours: null, max_daily_hours: 0 });
  expect([
    formToRules({ ...form, weekly_rate: '' }),
    formToRules({ ...form, daily_tiers: [['', '125']] }),
  ]).toEqual([undefined, undefined]);
});

test('tiers grow to a day and to five times the rate', () => {
  const tiers: TierTexts[] = [];
  for (let count = 0; count < 3; count++) tiers.push(nextTier(tiers));
  expect([...tiers, nextTier([['23', '490']])]).toEqual([
    ['8', '125'],
    ['10', '150'],
    ['12', '175'],
    ['24', '500'],
  ]);
});

test('the first visit is filled, an empty number is 0, and half a minute is refused', () => {
  const form = settingsToForm(firstVisit, 'he');
  expect(form).toMatchObject({
    language: 'he',
    ruleset: 'generic',
    late_grace_minutes: '10',
    max_shift_hours: '12',
  });
  expect(settingsBody({ ...form, late_grace_minutes: '' })).toMatchObject({ late_grace_minutes: 0 });
  expect(settingsBody({ ...form, late_grace_minutes: '2.5' })).toBeUndefined();
});

test('a first save carries the rule set’s numbers, unless the owner typed some', () => {
  const form = settingsToForm(firstVisit, 'en');
  const params = readRules({ weekly_hours: 40, rest_days: [6] });
  const known = [{ id: 'generic', label_en: '', params }];
  expect(settingsBody(withFirstRules(form, firstVisit, known))).toMatchObject({ rules: params });
  const typed = { ...form, rules: { ...form.rules, weekly_hours: '38' } };
  expect(withFirstRules(typed, firstVisit, known)).toBe(typed);
  expect(withFirstRules(form, readSettings({}), known)).toBe(form);
});

test('an employee starts from the business’s rules, and a rate is stored in cents', () => {
  const form = employeeFormValues(undefined, israel, 'en');
  expect([Object.keys(form.schedule), form.currency, weekStartOf(israel)]).toEqual([
    ['0', '1', '2', '3', '6'],
    'ILS',
    6,
  ]);
  expect(weekStartOf(readSettings({ ruleset: 'us_ca', rules: { week_start: 'x' } }))).toBe(6);
  expect([weekOrder(6), weekOrder(-1)[0]]).toEqual([[6, 0, 1, 2, 3, 4, 5], 6]);
  const body = (change: Partial<typeof form>) =>
    employeeBody({ ...form, name: 'Lena', ...change }, israel, 'en');
  expect(body({ rate: '12,5', currency: 'usd' })).toMatchObject({
    body: { hourly_rate_cents: 1250, currency: 'USD' },
  });
  expect(body({ rate: 'x', pay_type: 'monthly' })).toMatchObject({ body: { hourly_rate_cents: 0 } });
  expect(body({ schedule: { 0: { start: '22:00', end: '06:00' } } })).toHaveProperty('body');
  expect([
    body({ name: ' ' }),
    body({ rate: '-1' }),
    body({ schedule: { 0: { start: '09:00', end: '09:00' } } }),
  ]).toEqual([{ wrong: 'nameRequired' }, { wrong: 'errInvalid' }, { wrong: 'invalidTimes' }]);
});

test('a place has a whole position or none, and a radius within its bounds', () => {
  const body = (change: object) => placeBody({ ...placeToForm(), name: 'Shop', ...change });
  expect(body({})).toEqual({ body: { name: 'Shop', address: '', radius_m: 150, lat: null, lng: null } });
  const wrong = [
    { radius: '5' },
    { radius: '12.5' },
    { radius: '10001' },
    { lat: '32.1' },
    { lat: '1', lng: 'x' },
  ];
  for (const change of wrong) expect(body(change)).toEqual({ wrong: 'errInvalid' });
});

test('a position from a map is the same in any language', () => {
  vi.stubGlobal('document', { documentElement: {} });
  setLang('de');
  const place = { ...placeToForm(), name: 'Shop', lat: '52.520', lng: '13,405' };
  expect(placeBody(place)).toMatchObject({ body: { lat: 52.52, lng: 13.405 } });
  setLang('en');
});
