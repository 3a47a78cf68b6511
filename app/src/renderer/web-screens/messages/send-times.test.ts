import { expect, test } from 'vitest';
import { speechOf } from '../runtime/speech.ts';
import { sequencePayload, validateSendSchedule, type SequenceStep } from './send-schedule.ts';
import {
  describeReminderOffset,
  describeStepOffset,
  formatInZone,
  formatUtcStamp,
  toZonedInputValue,
} from './send-times.ts';

const speech = speechOf('en');

test('an instant shows as the campaign’s zone has it, and without a zone of its own it is UTC', () => {
  expect(formatInZone('2026-07-01T06:00:00', 'Asia/Jerusalem')).toBe('Jul 1, 2026, 9:00 AM');
  expect(formatInZone('2026-07-01 06:00', 'Nowhere/Town')).toBe('Jul 1, 2026, 6:00 AM');
  expect([formatInZone(''), formatInZone('soon')]).toEqual(['—', '—']);
  expect(toZonedInputValue('2026-06-30T22:30:00', 'Asia/Jerusalem')).toBe('2026-07-01T01:30');
  expect(toZonedInputValue('2026-06-30T21:00:00Z', 'Asia/Jerusalem')).toBe('2026-07-01T00:00');
  expect([toZonedInputValue(''), toZonedInputValue('soon')]).toEqual(['', '']);
});

test('what was typed into a date field is shown digit for digit', () => {
  expect(formatUtcStamp('2025-03-30T02:30')).toBe('Mar 30, 2025, 2:30 AM');
  expect(formatUtcStamp('2025-03-30 02:30')).toBe('Mar 30, 2025, 2:30 AM');
  expect(formatUtcStamp('tomorrow')).toBe('tomorrow');
});

test('an interval is said in its largest unit', () => {
  const reminders = [0, 1, 60, 90, 120, 1440, 2880].map((minutes) => describeReminderOffset(minutes, speech));
  expect(reminders).toEqual([
    'At the event',
    'A minute before',
    'An hour before',
    '90 minutes before',
    '2 hours before',
    'A day before',
    '2 days before',
  ]);
  const steps = [0, -1440, 90, -120].map((minutes) => describeStepOffset(minutes, speech));
  expect(steps).toEqual([
    'At the reference date',
    '1 days before the reference date',
    '90 minutes after the reference date',
    '2 hours before the reference date',
  ]);
});

test('a sequence is refused for the first thing that is missing', () => {
  const sms = { send_strategy: 'sequence', channel: 'sms', reference_at: '2026-07-01T09:00' };
  const own = { body_text: 'Hi' };
  const problem = (...sequence_steps: SequenceStep[]) =>
    validateSendSchedule({ ...sms, sequence_steps }, speech);
  const relative = (offset_minutes: number): SequenceStep => ({
    timing: 'relative',
    offset_minutes,
    content: own,
  });
  const many = (count: number) => Array.from({ length: count }, () => relative(60));
  const badInterval = 'Send 1: Choose a reference date and a valid interval.';
  expect([problem(), problem(...many(25)), problem(...many(24))]).toEqual([
    'Add between 1 and 24 sends.',
    'Add between 1 and 24 sends.',
    undefined,
  ]);
  expect([525_600, 525_601, 1.5].map((minutes) => problem(relative(minutes)))).toEqual([
    undefined,
    badInterval,
    badInterval,
  ]);
  expect(problem(relative(1), { timing: 'absolute' })).toBe('Send 2: Choose a date and time.');
  expect(problem({ timing: 'relative', offset_minutes: 0 })).toBe('Send 1: Set the message content.');
  const whatsapp = { ...sms, channel: 'whatsapp_template', message_source: 'new', template_name: 'a' };
  expect(validateSendSchedule({ ...whatsapp, sequence_steps: [relative(1)] }, speech)).toBe(
    'Send 1: Select an approved message.',
  );
  expect(validateSendSchedule({ send_strategy: 'scheduled' }, speech)).toBe('Choose a send date and time.');
});

test('the platform gets of each send only what its channel has', () => {
  const content = { subject: 'No', template_name: 'weekly', template_params: ['a'] };
  const step = { timing: 'relative' as const, offset_minutes: -60, offset_unit: 60, content };
  const form = { send_strategy: 'sequence', channel: 'whatsapp_template', sequence_steps: [step] };
  expect(sequencePayload(form)).toEqual({
    reference_at: '',
    sequence_steps: [
      {
        name: '',
        timing: 'relative',
        send_at: '',
        offset_minutes: -60,
        content: { template_name: 'weekly', template_params: ['a'] },
      },
    ],
  });
  expect(sequencePayload({ ...form, send_strategy: 'spread' })).toEqual({
    reference_at: '',
    sequence_steps: [],
  });
});
