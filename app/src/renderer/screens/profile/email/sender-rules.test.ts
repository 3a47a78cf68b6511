import { expect, test } from 'vitest';
import { canonicalMailbox } from '../../../shared/mailbox.ts';
import {
  cleanDomain,
  domainMatches,
  EMPTY_PROFILE,
  isProfileReady,
  REQUIRED_FIELDS,
} from './sender-rules.ts';

const noAddress = [
  'a@b@c.example',
  'dana levi@gmail.com',
  '@gmail.com',
  'dana@bakery',
  'dana@.example',
  'dana@bakery.',
  '',
];

test.each<[typed: string, address: string]>([
  [' Dana.Levi+orders@Gmail.com ', 'danalevi@gmail.com'],
  ['dana.levi@googlemail.com', 'danalevi@gmail.com'],
  ['Dana.Levi+orders@Bakery.example', 'dana.levi+orders@bakery.example'],
  ...noAddress.map((typed): [string, string] => [typed, '']),
])('the Google account "%s" is %j', (typed, address) => {
  expect(canonicalMailbox(typed)).toBe(address);
});

test('a sender may write from its domain and below, not from one that only ends alike', () => {
  const from = (sender_email: string) =>
    domainMatches({ ...EMPTY_PROFILE, domain: 'bakery.example', sender_email });
  expect(['hi@bakery.example', 'hi@mail.Bakery.example', 'hi@mybakery.example', 'hi'].map(from)).toEqual([
    true,
    true,
    false,
    false,
  ]);
  expect(cleanDomain('HTTPS://Bakery.example/contact')).toBe('bakery.example');
});

test('every required field counts, blanks don’t', () => {
  const whole = {
    ...Object.fromEntries(REQUIRED_FIELDS.map((name) => [name, 'x'])),
    sender_email: 'hi@bakery.example',
    domain: 'bakery.example',
  };
  const ready = (change: object) =>
    isProfileReady({ ...EMPTY_PROFILE, ...whole, ...change }, REQUIRED_FIELDS);
  expect([ready({}), ready({ business_name: ' ' }), ready({ website: '' })]).toEqual([true, false, true]);
});
