import { expect, test } from 'vitest';
import { events, requests } from './channels.ts';

type Table = { [name: string]: { channel: string } | Table };

const channelsOf = (table: Table): string[] =>
  Object.values(table).flatMap((entry) =>
    typeof entry.channel === 'string' ? entry.channel : channelsOf(entry as Table),
  );

test('every member has its own channel, but for the two ways to start a sign-in', () => {
  const asked = channelsOf(requests);
  const told = channelsOf(events);
  expect(asked.filter((channel, index) => asked.indexOf(channel) !== index)).toEqual(['oauth:start']);
  expect(told).not.toHaveLength(0);
  expect(told.filter((channel, index) => told.indexOf(channel) !== index)).toEqual([]);
});

const { create, screen } = requests;
const bytes = new Uint8Array([1, 2]);
const file = { bytes, name: 'a.png' };

test.each([
  ['startConnect', requests.startConnect.send?.(), [{ signup: false }]],
  ['startConnect to sign up', requests.startConnect.send?.({ signup: 1 }), [{ signup: true }]],
  ['connectOauth', requests.connectOauth.send?.('mail', 'x'), [{ provider: 'mail', input: 'x' }]],
  ['decideApproval', requests.decideApproval.send?.('a', 'approve', '', 'yes'), ['a', 'approve', '', false]],
  [
    'decideApproval in any business',
    requests.decideApproval.send?.('a', 'reject', 'no', true),
    ['a', 'reject', 'no', true],
  ],
  [
    'uploadAttachment',
    requests.uploadAttachment.send?.('a', 'f', 'image/png', bytes.buffer),
    ['a', 'f', 'image/png', bytes, { forMessage: false }],
  ],
  ['create.call', create.call.send?.('GET', '/api/x'), ['GET', '/api/x', null, {}]],
  ['create.binary', create.binary.send?.('POST', '/api/x', 1), ['POST', '/api/x', 1, {}]],
  ['create.stream', create.stream.send?.('s', 'POST', '/api/x'), ['s', 'POST', '/api/x', null, {}]],
  ['create.upload', create.upload.send?.('/api/x', file), ['/api/x', file, {}, {}, 'file', 'ASK']],
  [
    'create.upload, empty field',
    create.upload.send?.('/api/x', file, { a: 1 }, {}, ''),
    ['/api/x', file, { a: 1 }, {}, 'file', 'ASK'],
  ],
  ['create.saveFile', create.saveFile.send?.('/api/x', 'a.pdf'), ['/api/x', 'a.pdf', null]],
  ['create.picture', create.picture.send?.('/api/x'), ['/api/x', '']],
  [
    'screen.api',
    screen.api.send?.('PUT', '/api/x', 1, { a: 'b' }),
    [{ method: 'PUT', path: '/api/x', body: 1, headers: { a: 'b' } }],
  ],
  [
    'screen.upload',
    screen.upload.send?.('/api/x', [], { a: 1 }, {}),
    [{ path: '/api/x', files: [], fields: { a: 1 }, headers: {} }],
  ],
  [
    'screen.putChunk',
    screen.putChunk.send?.('/api/x', bytes, 'bytes 0-1/2', {}),
    [{ path: '/api/x', data: bytes, range: 'bytes 0-1/2', headers: {} }],
  ],
  ['screen.stream', screen.stream.send?.('s', '/api/x'), [{ id: 's', path: '/api/x' }]],
  [
    'screen.realtimeSdp',
    screen.realtimeSdp.send?.('m', 'o', 'k'),
    [{ model: 'm', sdp: 'o', ephemeral: 'k' }],
  ],
  ['screen.meetingTts', screen.meetingTts.send?.('hi', 'v'), [{ text: 'hi', voice: 'v' }]],
  ['screen.coreSpeak', screen.coreSpeak.send?.('hi', 'he'), [{ text: 'hi', lang: 'he' }]],
])('%s sends what its handler expects', (_name, sent, expected) => {
  expect(sent).toEqual(expected);
});

test('an attachment that isn’t bytes is sent as it is, so that it can be refused', () => {
  for (const given of [undefined, 7, 'text', { length: 3 }]) {
    expect(requests.uploadAttachment.send?.('a', 'f', 'text/plain', given as never)[3]).toBe(given);
  }
});
