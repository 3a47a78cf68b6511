import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startPracticePlatform, type PracticePlatform } from '../../../practice-platform/index.ts';
import { forgetChanges } from '../platform/change-register.ts';
import { api } from '../platform/client.ts';
import { openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import { asRecords } from '../foundation/outside-values.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import {
  deliver,
  endOfMessage,
  forgetMessages,
  keepMessage,
  messageIsBack,
  messagesOf,
  openMessages,
  shownOf,
  type OwnMessage,
} from './messages.ts';

const START = 'POST /api/agents/{agent}/chat/start';
const { app, secrets, computer } = makeShellInMemory();
const profile = app.folder('profile');
const stored = join(profile, 'messages.bin');
let platform: PracticePlatform;

beforeAll(async () => {
  platform = await startPracticePlatform();
  openSettings(profile);
  openSessionSecret(profile, secrets);
  saveSessionSecret(platform.sessionToken('dana@practice.example'));
  saveConfig({ owner_id: 'owner-dana', api_base: platform.address });
});
beforeEach(() => {
  forgetMessages();
  forgetChanges();
  openMessages(profile, secrets);
});
afterAll(() => platform.stop());

const message = (id: string, more: Partial<OwnMessage> = {}): OwnMessage => ({
  ...{ id, writtenIn: 'chat', agentId: 'agent-ben', conversation: 'begun:1', text: id, files: [] },
  ...more,
});
const send = (one: OwnMessage, words: string) =>
  deliver(one, { path: '/api/agents/agent-ben/chat/start' as never, words, body: { message: words } });
const sent = () => platform.requests(START).length;

test('a message stands on the disk with its files, encrypted, until it is accepted', async () => {
  const files = [{ filename: 'prices.txt', text: 'Rye 4.20' }];
  keepMessage(message('Compare', { files }));
  expect(readFileSync(stored, 'utf8')).not.toContain('Rye');
  openMessages(profile, secrets); // the next start of the app does the same
  expect(messagesOf('chat')).toMatchObject([{ id: 'Compare', conversation: 'begun:1', files }]);
  expect(await endOfMessage('Compare')).toBeUndefined();

  const { answer, isAgain } = await send(message('Compare'), 'Compare Rye 4.20');
  expect([answer.accepted, isAgain]).toEqual([true, false]);
  expect(await endOfMessage('Compare')).toBe(answer);
  messageIsBack('Compare');
  openMessages(profile, secrets);
  expect(messagesOf('chat')).toEqual([]);

  keepMessage(message('Never left'));
  messageIsBack('Never left');
  expect(await send(message('Never left'), 'Never left')).toMatchObject({ isAgain: true });
  forgetMessages();
  expect(existsSync(stored)).toBe(false);
});

test('messages stay if the keyring is opened only after the start', () => {
  keepMessage(message('Before'));
  openMessages(profile, secrets);
  computer.hasKeyring = false;
  keepMessage(message('Meanwhile'));
  expect(messagesOf('chat')).toMatchObject([{ id: 'Meanwhile' }]);
  computer.hasKeyring = true;
  keepMessage(message('After'));
  openMessages(profile, secrets);
  expect(messagesOf('chat')).toMatchObject([{ id: 'Before' }, { id: 'Meanwhile' }, { id: 'After' }]);
});

test('what a message has begun while no page was there, as during Quit, is known after the next start', async () => {
  const { answer } = await send(message('Count'), 'Count');
  openMessages(profile, secrets);
  expect(messagesOf('chat')).toMatchObject([{ id: 'Count', conversation: 'begun:1', text: '' }]);
  expect(await endOfMessage('Count')).toMatchObject({ conversation: answer.conversation });
  messageIsBack('Count');
  expect(messagesOf('chat')).toEqual([]);
});

test.each(['chat', 'team', ''] as const)(
  'written in "%s", a message that came back is sent once as it was, and anew when it says something else',
  async (writtenIn) => {
    const id = `${writtenIn}1`;
    const words = `Pay ${writtenIn || 'queue'} invoice`;
    const before = sent();
    platform.answer(START, { lost: true, times: 1 });
    platform.answer('GET /api/agents/{agent}/conversations', { status: 500, times: 3 });
    await expect(send(message(id, { writtenIn }), words)).rejects.toThrow();
    messageIsBack(id);
    openMessages(profile, secrets);
    await send(message(id, { writtenIn }), words);
    expect(sent()).toBe(before + 1);
    // the same text, sent once more as a new message
    await send(message(`${id} later`, { writtenIn }), words);
    expect(sent()).toBe(before + 2);

    platform.answer(START, { status: 503, times: 1 });
    await expect(send(message('2', { writtenIn }), 'Another')).rejects.toThrow();
    messageIsBack('2');
    await send(message('2', { writtenIn }), 'Another one');
    expect(sent()).toBe(before + 4);
  },
);

test('a conversation that is read says which messages from here it shows, also before they are answered', async () => {
  const first = await send(message('first'), 'Yes #slow');
  const conversation = (first.answer.conversation as { id: string }).id;
  const read = async () => {
    const path = `/api/agents/agent-ben/conversations/${conversation}/messages?limit=120`;
    return asRecords(((await api('GET', path)) as { messages: unknown }).messages);
  };
  const rows = await read();
  expect(shownOf('agent-ben', conversation, rows)).toEqual(['first']);
  platform.answer(START, { delay: 400, times: 1 });
  const second = send(message('second', { conversation }), 'Yes #slow');
  expect(shownOf('agent-ben', conversation, rows)).toEqual(['first']);
  const arrived = { id: 'new', role: 'user', content: 'Yes #slow', created_at: new Date().toISOString() };
  await expect
    .poll(() => shownOf('agent-ben', conversation, [...rows, arrived]))
    .toEqual(['first', 'second']);
  await second.catch(() => {});

  // the answer to a message that corrects a run doesn't contain the stored message's id
  platform.answer(START, { body: { steered: true }, times: 1 });
  const note = { ...arrived, id: 'note', content: 'Shorter', created_at: new Date().toISOString() };
  await send(message('third', { conversation }), 'Shorter');
  expect(shownOf('agent-ben', conversation, [note])).toEqual(['third']);
});

test('a message is on its way while what goes along is still gathered; a refused one leaves nothing behind', async () => {
  let gathered = (_delivery: Parameters<typeof deliver>[1]) => {};
  const path = '/api/agents/agent-ben/chat/start' as never;
  const answer = deliver(message('m1'), new Promise((resolve) => (gathered = resolve)));
  const asked = endOfMessage('m1');
  gathered({ path, words: 'm1', body: { message: 'm1' } });
  expect(await asked).toBe((await answer).answer);

  const correction = message('m2', { writtenIn: '', text: '' });
  await deliver(correction, { path, words: 'm2', body: { message: 'm2' }, isTaken: () => false });
  openMessages(profile, secrets);
  expect(messagesOf('')).toEqual([]);
});

test('what the version before has stored of the live team is taken over', () => {
  const one = {
    id: 'm1',
    change: 'm0',
    business: 'school',
    agentId: 'agent-ben',
    written: 'Count the chairs',
  };
  const earlier = join(profile, 'team-messages.bin');
  const isUnsure = { ...one, id: 'm2', isUnsure: true };
  writeFileSync(earlier, secrets.encrypt(JSON.stringify({ messages: [one, isUnsure] })));
  expect(messagesOf('team')).toMatchObject([{ id: 'm1', business: 'school', text: 'Count the chairs' }]);
  expect(existsSync(earlier)).toBe(false);
  openMessages(profile, secrets);
  expect(messagesOf('team')).toHaveLength(1);
});
