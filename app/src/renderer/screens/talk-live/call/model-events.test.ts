import { expect, test, vi } from 'vitest';
import type { ScreenContext } from '../../host/index.ts';
import { modelEvents } from './model-events.ts';
import { readToolCall } from './tool-call.ts';
import { openTranscript } from './transcript.ts';

function openCall() {
  const transcript = openTranscript(() => {});
  const waits: (() => unknown)[] = [];
  const ctx = { pause: () => new Promise<void>((end) => void waits.push(end)) } as unknown as ScreenContext;
  const [send, toolCalled, failed] = [vi.fn(), vi.fn(), vi.fn()];
  const model = modelEvents(
    ctx,
    { transcript, send, isOpen: () => true },
    { status: vi.fn(), toolCalled, failed },
  );
  return { ...model, transcript, waits, send, toolCalled, failed };
}

test('the transcript has a line for each speaker, also when the owner interrupts the model', () => {
  const { handleEvent, transcript, failed } = openCall();
  const says = (delta: string) => handleEvent({ type: 'response.output_audio_transcript.delta', delta });
  says('Good ');
  says('morning');
  handleEvent({ type: 'conversation.item.input_audio_transcription.completed', transcript: ' Hello ' });
  handleEvent({ type: 'conversation.item.input_audio_transcription.completed', transcript: ' ' });
  says('Yes?');
  handleEvent({ type: 'response.done' });
  says('More');
  expect(transcript.lines().map(({ role, text }) => `${role}: ${text}`)).toEqual([
    'bot: Good morning',
    'user: Hello',
    'bot: Yes?',
    'bot: More',
  ]);
  for (const error of [{ message: 'Too long', code: 'x' }, { code: 'busy' }])
    handleEvent({ type: 'error', error });
  expect(failed.mock.calls).toEqual([['Too long'], ['busy']]);
});

test('a tool’s answer waits until the model has finished, and is cut', async () => {
  const { handleEvent, answerTool, waits, send, toolCalled } = openCall();
  handleEvent({ type: 'response.created' });
  handleEvent({
    type: 'response.output_item.added',
    item: { type: 'function_call', call_id: 'c', name: 'ask_agent' },
  });
  handleEvent({ type: 'response.function_call_arguments.done', call_id: 'c', arguments: '{"message":"Hi"}' });
  expect(toolCalled).toHaveBeenCalledWith('c', { tool: 'ask', message: 'Hi' });
  const answered = answerTool('c', 'x'.repeat(3000));
  waits.shift()!();
  await Promise.resolve();
  expect(send).not.toHaveBeenCalled();
  handleEvent({ type: 'response.done' });
  waits.shift()!();
  await answered;
  const item = { type: 'function_call_output', call_id: 'c', output: 'x'.repeat(2000) };
  expect(send.mock.calls).toEqual([
    [{ type: 'conversation.item.create', item }],
    [{ type: 'response.create' }],
  ]);
});

test('two answers that come at once are told one after the other, also if the model refuses to speak', async () => {
  const { handleEvent, answerTool, waits, send } = openCall();
  const told = () => send.mock.calls.flatMap(([{ item }]) => item?.output ?? []);
  async function wait() {
    waits.shift()!();
    await new Promise(setImmediate);
  }
  for (const answer of ['first', 'second', 'third']) void answerTool('c', answer);
  expect(told()).toEqual(['first']);
  handleEvent({ type: 'response.created' });
  await wait();
  await wait();
  expect(told()).toEqual(['first']);
  handleEvent({ type: 'response.done' });
  await wait();
  await wait();
  expect(told()).toEqual(['first', 'second']);
  handleEvent({ type: 'error', error: { code: 'busy' } });
  await wait();
  expect(told()).toEqual(['first', 'second', 'third']);
});

test('only a plain yes approves, and any call with an instruction builds', () => {
  const cases: [name: string, input: string | undefined, call: unknown][] = [
    ['approve_action', '{"approve":true}', { tool: 'approve', choice: 'yes' }],
    ['approve_action', '{"approve":false}', { tool: 'approve', choice: 'no' }],
    ['approve_action', undefined, { tool: 'approve', choice: 'no' }],
    ['approve_action', '{"approve":"false"}', { tool: 'approve', choice: 'unclear' }],
    ['approve_action', '{"approve":1}', { tool: 'approve', choice: 'unclear' }],
    ['get_build_progress', 'no JSON', { tool: 'progress' }],
    ['ask_agent', '{"instruction":"A shop"}', { tool: 'build', instruction: 'A shop' }],
    ['', '{"instruction":"A shop"}', { tool: 'build', instruction: 'A shop' }],
    ['build_app', '{}', undefined],
  ];
  for (const [name, input, call] of cases)
    expect(readToolCall(name, input), `${name} ${input}`).toEqual(call);
});
