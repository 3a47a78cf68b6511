// Handles the realtime service's events during a call, and sends the results of tools.
import { asRecord, asText, type ScreenContext } from '../../host/index.ts';
import { t } from '../words.ts';
import { readToolCall, type ToolCall } from './tool-call.ts';
import type { openTranscript } from './transcript.ts';

const STEP_MS = 100;
const MOST_STEPS = 150;
const LONGEST_OUTPUT = 2000;

interface Parts {
  transcript: ReturnType<typeof openTranscript>;
  send(event: object): void;
  isOpen(): boolean;
}

interface Events {
  status(now: 'listening' | 'speaking'): void;
  toolCalled(callId: string, call: ToolCall): void;
  failed(reason: string): void;
}

export function modelEvents(
  ctx: Pick<ScreenContext, 'pause'>,
  { transcript, send, isOpen }: Parts,
  events: Events,
) {
  /** Function names by call id, because the event with the arguments may lack the name. */
  const names = new Map<string, string>();
  let isResponding = false;
  /**
   * True if the model was asked to speak and hasn't begun. Asking again now would fail, and the owner would never hear
   * the tool's result.
   */
  let isAsked = false;
  /** Whether the model has said the latest result of a tool, and what to call when the owner replies to that. */
  let told: { isSaid: boolean; onReply?: () => void } | undefined;

  function hearOwner() {
    events.status('listening');
    if (!told?.isSaid) return;
    told.onReply?.();
    told = undefined;
  }

  function handleEvent(event: Record<string, unknown>) {
    const type = asText(event.type);
    const callId = asText(event.call_id);
    if (type === 'input_audio_buffer.speech_started') hearOwner();
    else if (type.endsWith('input_audio_transcription.completed'))
      transcript.ownerSaid(asText(event.transcript));
    else if (type === 'response.created') {
      [isResponding, isAsked] = [true, false];
      events.status('speaking');
    } else if (type === 'response.output_item.added') {
      const item = asRecord(event.item);
      if (item.type === 'function_call') names.set(asText(item.call_id), asText(item.name));
    } else if (type.includes('audio_transcript.delta')) transcript.modelSays(asText(event.delta));
    else if (type.includes('audio_transcript.done')) {
      if (told) told.isSaid = true;
      transcript.modelSaid();
    } else if (type === 'response.function_call_arguments.done') {
      const call = readToolCall(asText(event.name) || (names.get(callId) ?? ''), event.arguments);
      if (call) events.toolCalled(callId, call);
    } else if (type === 'response.done') {
      isResponding = false;
      transcript.modelSaid();
      events.status('listening');
    } else if (type === 'error') {
      isAsked = false;
      const { message, code } = asRecord(event.error);
      events.failed(asText(message) || asText(code) || t('err_realtime'));
    }
  }

  /** Waits until the model has finished, because the model can't be asked to speak while it is speaking. */
  async function answerTool(callId: string, output: string, onReply?: () => void) {
    for (let step = 0; isOpen() && (isResponding || isAsked) && step < MOST_STEPS; step++)
      await ctx.pause(STEP_MS);
    const item = {
      type: 'function_call_output',
      call_id: callId,
      output: output.slice(0, LONGEST_OUTPUT),
    };
    send({ type: 'conversation.item.create', item });
    told = { isSaid: false, onReply };
    isAsked = true;
    send({ type: 'response.create' });
  }

  return { handleEvent, answerTool };
}
