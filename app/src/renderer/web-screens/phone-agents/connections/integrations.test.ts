import { expect, test } from 'vitest';
import type { VoiceFlowField } from '../records.ts';
import { readWords, withValue } from '../typed-values.ts';
import {
  changedIntegrations,
  defaultIntegrations,
  fitsKnowledge,
  integrationsOf,
  newContact,
  withExcerpt,
} from './integrations.ts';

const fields = (...keys: string[]) =>
  keys.map((key): VoiceFlowField => ({ key, label: key, kind: 'text', choices: [] }));

test('a changed record is complete, and what was stored keeps its order and its unknown parts', () => {
  const stored = { record_lead: true, later: 1, enabled: false };
  const changed = changedIntegrations({ integrations: stored }, { enabled: true });
  expect(changed).toEqual({ ...defaultIntegrations, record_lead: true, later: 1, enabled: true });
  const back = changedIntegrations({ integrations: changed }, { enabled: false });
  expect(JSON.stringify(changedIntegrations({ integrations: back }, { enabled: true }))).toBe(
    JSON.stringify(changed),
  );
});

test('a contact that is stored in part can be edited', () => {
  expect(integrationsOf({ integrations: { contact: { list_ids: ['vip'] } } }).contact).toEqual({
    list_ids: ['vip'],
    fields: {},
    custom_fields: {},
    tags: [],
  });
  expect(integrationsOf({}).contact).toBeNull();
});

test('a new contact takes the fields that the flow has', () => {
  expect(newContact(fields('email', 'phone', 'order')).fields).toEqual({ phone: 'phone', email: 'email' });
  expect(newContact(fields('name')).fields).toEqual({ full_name: 'name' });
});

test('an excerpt joins the knowledge as long as there is room', () => {
  const knowledge = 'k'.repeat(15_990);
  expect(fitsKnowledge(knowledge, 'e'.repeat(8))).toBe(true);
  expect(fitsKnowledge(knowledge, 'e'.repeat(9))).toBe(false);
  expect(fitsKnowledge('', ' \n')).toBe(false);
  expect(withExcerpt('', 'Open daily')).toBe('Open daily');
  expect(withExcerpt('Bread', 'Open daily')).toBe('Bread\n\nOpen daily');
});

test('typed labels are words between commas, and an emptied value goes with its key', () => {
  expect(readWords(' a, , two words ,')).toEqual(['a', 'two words']);
  expect(withValue({ phone: 'phone', email: 'mail' }, 'phone', '')).toEqual({ email: 'mail' });
});
