import { expect, test } from 'vitest';
import { speechOf } from '../../runtime/speech.ts';
import type { Translate } from '../words.ts';
import { lineOf, mergeMessages, messageStatus, readMessage, textOf } from './conversation-records.ts';

const message = (id: string, created_at: string, more = {}) =>
  readMessage({ id, created_at, text: id, ...more });

test('new and changed messages are merged in order of time, and nothing changes when nothing is new', () => {
  const shown = [message('a', '2026-05-06T09:00:00'), message('b', '2026-05-06T12:30:00+03:00')];
  const same = mergeMessages(shown, [message('b', '2026-05-06T12:30:00+03:00')]);
  expect(same).toBe(shown);
  const merged = mergeMessages(shown, [
    message('c', '2026-05-06 09:10'),
    message('a', '2026-05-06T09:00:00', { delivery_status: 'read' }),
  ]);
  expect(merged.map(({ id, delivery_status }) => [id, delivery_status])).toEqual([
    ['a', 'read'],
    ['c', ''],
    ['b', ''],
  ]);
  expect(merged[2]).toBe(shown[1]);
});

const tx: Translate = (key) => key.split('.')[1]!;

test.each([
  [{ direction: 'inbound', read_at: 'x' }, 'received'],
  [{ is_unsubscribe: true }, 'removedFromList'],
  [{ delivery_status: 'SENT', read_at: 'x' }, 'read'],
  [{ delivery_status: 'sending' }, 'unconfirmed'],
  [{ delivery_status: 'send_error' }, 'failed'],
  [{ delivery_error_message: 'No such number' }, 'failed'],
  [{ delivery_status: 'queued' }, 'queued'],
  [{}, 'sent'],
])('%o is %s', (sent, label) => {
  expect(messageStatus(message('a', '', { direction: 'outbound', ...sent }), tx).label).toBe(label);
});

test('the text “[image]” is hidden only when the picture itself is there', () => {
  const media = [{ type: 'image', url: 'https://x' }];
  expect(
    [{ media }, { media: [] }].map((more) => textOf(message('a', '', { text: '[image]', ...more }))),
  ).toEqual(['', '[image]']);
  const { say } = speechOf('en');
  expect(['[image]', 'An [image]'].map((text) => lineOf(text, say))).toEqual(['Image', 'An [image]']);
});
