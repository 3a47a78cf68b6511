import { expect, test } from 'vitest';
import { speechOf } from '../runtime/speech.ts';
import { statusLabel, statusTone } from './status.ts';

test.each([
  ['DELIVERY', {}, 'Delivered'],
  ['queued', { scheduled: true }, 'Scheduled'],
  [' pending_delivery ', {}, 'Queued'],
  ['', {}, '—'],
  ['sent', { emailQueued: true }, 'Queued for email'],
  ['bounced', {}, 'Bounced'],
  ['constructor', {}, 'Unknown'],
])('"%s" with %o reads %s', (status, how, label) => {
  expect(statusLabel(status, speechOf('en'), how)).toBe(label);
});

test('each status has its tone, in capitals too', () => {
  expect(['SENT', 'error', 'processing', ''].map(statusTone)).toEqual(['green', 'red', 'amber', 'default']);
});
