import type { SecurityEvent } from '../accounts/sign-ins.ts';
import { timeIn } from '../server/routes.ts';

const past = [
  'sign_in_password',
  'sign_in_password',
  'api_key_create',
  'sign_in_trusted_device',
  'member_invite',
  'sign_in_email_link',
  'password_change',
  'data_export',
  'secret_set',
  'session_revoke',
  'sign_in_google',
  'member_role_change',
  'two_factor_reminder', // an event for which the app has no text
];

/** 31 events, newest first. */
export const readyEvents = (): SecurityEvent[] =>
  Array.from({ length: 31 }, (_, index) => ({
    created_at: timeIn(-3 - index * 19),
    event: past[index % past.length]!,
    result: index === 1 ? 'failed' : 'ok',
    country: index % 7 === 3 ? 'Cyprus' : 'Israel',
    ip: index % 7 === 3 ? '192.0.2.61' : '203.0.113.24',
  }));
