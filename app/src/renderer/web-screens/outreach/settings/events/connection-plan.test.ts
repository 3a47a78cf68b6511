import { expect, test } from 'vitest';
import { newConnectionForm, planOf, readConnection, type ConnectionForm } from './connection-plan.ts';
import {
  json,
  mayActivate,
  openConnection,
  withoutTestResult,
  type OpenConnection,
} from './open-connection.ts';

const plan = (changes: Partial<ConnectionForm>) =>
  planOf({ ...newConnectionForm(), list: 'list-1', ...changes }, [{ name: 'hi', language: 'en' }]);
const argsOf = (changes: Partial<ConnectionForm>, step: string) =>
  plan(changes).steps.find(({ id }) => id === step)?.args;
const form = newConnectionForm();

test('a plan contains only what was filled in, with its steps in a fixed order', () => {
  expect(plan({ identity: 'list_id, email' }).event_key_paths).toEqual(['list_id', 'email']);
  expect(plan({ identity: ' , ' }).event_key_paths).toEqual([]);
  expect(argsOf({ email: '', phone: '', fields: [{ key: ' city ', path: ' a.city ' }] }, 'contact')).toEqual({
    ...{ list_ids: ['list-1'], fields: {}, custom_fields: { city: 'a.city' } },
  });
  const lead = { ...form.conversion, kind: 'lead' };
  expect(argsOf({ hasConversion: true, conversion: lead }, 'conversion')).toMatchObject({
    fields: { reference: 'order.id', occurred_at: 'order.occurred_at' },
  });
  const names = { ...form.observation.names, sent: ' mail.sent ', open: '' };
  const args = argsOf({ hasObservation: true, observation: { ...form.observation, names } }, 'observation');
  expect(args).toHaveProperty(['event_map', 'mail.sent'], 'sent');
  expect(args).not.toHaveProperty(['event_map', 'open']);
  const all = { hasConversion: true, hasObservation: true, sendsWelcome: true, workflow: 'flow-1' };
  const { steps } = plan({ ...all, sender: 'one', template: 'hi|en' });
  expect(steps.map(({ id }) => id)).toEqual(['contact', 'conversion', 'observation', 'welcome', 'flow']);
});

test.each<[string, Partial<ConnectionForm>]>([
  [
    'fields',
    {
      fields: [
        { key: 'city', path: 'a' },
        { key: ' city ', path: 'b' },
      ],
    },
  ],
  ['fields', { fields: [{ key: 'city', path: ' ' }] }],
  ['events', { hasObservation: true, observation: { ...form.observation, names: { sent: 'x', open: 'x' } } }],
  ['template', { sendsWelcome: true, sender: 'one', template: 'gone|en' }],
  ['params', { sendsWelcome: true, sender: 'one', template: 'hi|en', params: '{}' }],
])('a form with wrong %s makes no plan', (fault, changes) => {
  expect(() => plan(changes)).toThrow(fault);
});

const connection = (id: string) => readConnection({ id, revision: 1, config: { steps: [] } });
const tried = { ...openConnection(undefined, connection('a')), preview: { steps: [] } };
const edited = { ...tried, plan: '{}' };

test.each<[string, OpenConnection, boolean]>([
  ['was tried', tried, true],
  ['was only opened', openConnection(undefined, connection('a')), false],
  ['was tried before its steps were edited', edited, false],
  ['was tried with another sample', withoutTestResult(tried), false],
  ['was read again since', openConnection(tried, connection('a')), false],
])('a connection that %s: may it be activated?', (_, now, may) => {
  expect(mayActivate(now)).toBe(may);
});

test('steps that are being edited stay when their connection is read again', () => {
  const again = ['a', 'b'].map((id) => openConnection(edited, connection(id)));
  expect(again.map(({ plan }) => plan)).toEqual(['{}', json(connection('a').config)]);
});
