import { expect, test, vi } from 'vitest';
import type { Approval, Calls } from '../routes.ts';
import { openAgentRelay } from './agent-relay.ts';

const approval = (id: string, words: string, tool: string, conversation = 'call'): Approval => ({
  id,
  _human: words,
  action: { tool },
  conversation_id: conversation,
});
const bill = approval('bill', 'Pay the mill 1,240', '', 'last week');
const message = approval('message', 'Send a message to the mill', 'email.send');
const charge = approval('charge', 'Charge 90', 'payments.charge');

/** `waits` are the requests that already wait for approval. Each `ask` adds the requests that it is given. */
function openCall(...waits: Approval[]) {
  let waiting = waits;
  let lookedUp: Promise<unknown> = Promise.resolve();
  let reply = 'May I?';
  const decide = vi.fn(async (id: string, _isApproved: boolean) => {
    waiting = waiting.filter((one) => one.id !== id);
  });
  const calls = {
    tellAgent: async () => ({ reply, conversation: 'call' }),
    async pendingApprovals() {
      const found = waiting;
      await lookedUp;
      return found;
    },
    decide,
  };
  const choices = { agent: () => 'ben', decidesBy: () => 'voice' as const };
  const relay = openAgentRelay(calls as unknown as Calls, choices, () => {});
  relay.begin();
  /** Tells the relay that the owner has replied to what the model said last. */
  let heard = () => {};
  async function say(run: (answer: (words: string, onReply?: () => void) => void) => Promise<void>) {
    let said = '';
    await run((words, onReply = () => {}) => ([said, heard] = [words, onReply]));
    return said;
  }
  return {
    relay,
    decided: () => decide.mock.calls,
    ask(...brought: Approval[]) {
      waiting = [...waiting, ...brought];
      return say((answer) => relay.ask('Hello', answer));
    },
    /** The model calls its tool for approvals. The owner has spoken before, unless `isSilent`. */
    answer(choice: 'yes' | 'no', { isSilent = false } = {}) {
      if (!isSilent) heard();
      return say((answer) => relay.decideByVoice(choice, answer));
    },
    slowly(until: Promise<unknown>) {
      lookedUp = until;
    },
    speak: () => heard(),
    fallSilent() {
      reply = '';
    },
  };
}

test('a spoken yes approves only the request just mentioned; an older or costly one is named first', async () => {
  const alone = openCall();
  await alone.ask(message);
  expect(await alone.answer('yes')).toContain('Send a message to the mill');
  expect(alone.decided()).toEqual([['message', true]]);

  const beside = openCall(bill);
  await beside.ask(message);
  expect(await beside.answer('yes')).toMatch(/לאשר או לדחות.*"Send a message to the mill"$/);
  expect(beside.relay.pending()?.id).toBe('message');
  expect(await beside.answer('yes', { isSilent: true })).toContain('לאשר או לדחות');
  expect(beside.decided()).toEqual([]);
  await beside.answer('yes');
  expect(await beside.answer('yes')).toMatch(/"Pay the mill 1,240"$/);
  expect(beside.decided()).toEqual([['message', true]]);
  await beside.answer('no');
  expect(beside.decided().at(-1)).toEqual(['bill', false]);

  const costly = openCall();
  await costly.ask(charge);
  expect(await costly.answer('yes')).toMatch(/"Charge 90"$/);
  await costly.answer('yes');
  expect(costly.decided()).toEqual([['charge', true]]);

  const unrelated = openCall(bill);
  await unrelated.ask();
  await unrelated.answer('no');
  expect(unrelated.decided()).toEqual([]);
});

test('a yes spoken before the waiting requests are loaded still approves the request just mentioned', async () => {
  const call = openCall();
  let tell = () => {};
  call.slowly(new Promise<void>((resolve) => (tell = resolve)));
  await call.ask(message);
  const answered = call.answer('yes');
  expect(call.decided()).toEqual([]);
  tell();
  await answered;
  expect(call.decided()).toEqual([['message', true]]);
});

test('a yes to something else approves nothing', async () => {
  const unanswered = openCall();
  await unanswered.ask(charge);
  await unanswered.answer('yes');
  unanswered.fallSilent();
  unanswered.speak(); // the owner says something like "Ask him first what it is for", and the agent doesn't reply
  await unanswered.ask();
  expect(await unanswered.answer('yes')).toMatch(/"Charge 90"$/);
  expect(unanswered.decided()).toEqual([]);

  const unasked = openCall();
  let tell = () => {};
  unasked.slowly(new Promise<void>((resolve) => (tell = resolve)));
  await unasked.ask(message);
  const answered = unasked.answer('yes', { isSilent: true });
  unasked.speak();
  tell();
  expect(await answered).toMatch(/"Send a message to the mill"$/);
  expect(unasked.decided()).toEqual([]);
});
