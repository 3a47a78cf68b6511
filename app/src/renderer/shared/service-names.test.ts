import { expect, test } from 'vitest';
import { serviceName } from './service-names.ts';

test.each([
  ['composio:googlecalendar', 'Anything', 'Google Calendar'],
  ['composio:boards', 'Composio: Team boards', 'Team boards'],
  ['gmail_composio', undefined, 'Gmail'],
  ['composio:notes', undefined, 'Notes'],
  ['time-clock', 'time_clock', 'Time Clock'],
  ['constructor', 'CONSTRUCTOR', 'Constructor'],
  ['composio:', '', 'composio:'],
])('the service %s with the label "%s" is called %s', (target, label, name) => {
  expect(serviceName(target, label)).toBe(name);
});
