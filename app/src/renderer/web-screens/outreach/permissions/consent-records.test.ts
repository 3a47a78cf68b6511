import { expect, test } from 'vitest';
import { speechOf } from '../../runtime/speech.ts';
import { consentWords, readConsent } from './consent-records.ts';

test('only a record with its time and its source counts as consent', () => {
  const granted = { granted_at: '2026-01-05T08:00', source: 'Form' };
  const { optIns } = readConsent({
    email_opt_in: granted,
    sms_opt_in: { granted_at: 'x' },
    whatsapp_opt_in: 'yes',
  });
  expect(Object.keys(optIns)).toEqual(['email']);
});

test('what is missing reads "Not recorded", and what has no word stays as it came', () => {
  const words = consentWords(speechOf('en'));
  expect([
    words.source(''),
    words.source('unattributed_write'),
    words.actor('robot'),
    words.date(''),
  ]).toEqual(Array(4).fill('Not recorded'));
  expect([words.source('Trade fair'), words.state('odd'), words.state('suppressed')]).toEqual([
    'Trade fair',
    'odd',
    'Blocked',
  ]);
});
