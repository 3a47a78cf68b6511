import { expect, test } from 'vitest';
import { prefill } from './mail-prefill.ts';
import { mailFullDate, mailInitial, mailWho } from './mail-text.ts';

const incoming = { id: 'a', from_name: 'Eva', from_email: 'eva@x.example', to: ['ben@x.example'] };
const outgoing = { id: 'b', direction: 'outbound', to: ['"Tom" <tom@x.example>', 'li@x.example'] };

test('a row names the other side', () => {
  expect(mailWho(outgoing)).toBe('To: \u2066tom@x.example\u2069, \u2066li@x.example\u2069');
  const named = ['🥐 élan', '"יואב"', '***'].map((from_name) => ({ ...incoming, from_name }));
  expect([outgoing, ...named].map(mailInitial)).toEqual(['T', 'É', 'י', '·']);
  expect([undefined, 'soon'].map(mailFullDate)).toEqual(['', '']);
});

test.each([
  ['reply', incoming, 'RE: Cake', 'eva@x.example', 'RE: Cake'],
  ['reply', outgoing, 'Fwd: Cake', '"Tom" <tom@x.example>', 'Re: Fwd: Cake'],
  ['forward', incoming, 'fw: Cake', '', 'fw: Cake'],
  ['forward', incoming, 'Re: Cake', '', 'Fwd: Re: Cake'],
] as const)('a %s begins with its recipient and subject: %#', (kind, mail, given, to, subject) => {
  expect(prefill(kind, { ...mail, subject: given })).toMatchObject({ to, subject });
});
