// One run: an agent's script at work on one message, told as the events that the app follows.
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { OwnersComputer, Script } from './agents/script.ts';
import { makeBell } from './bell.ts';
import { timeNow } from './routes.ts';

export type RunEnd = 'run_completed' | 'run_failed' | 'run_cancelled';
export type Run = ReturnType<typeof startRun>;

interface RunEvent {
  id: string;
  run_id: string;
  event_type: string;
  message: string;
  metadata: Record<string, unknown>;
  created_at: string;
}

interface Work {
  script: Script;
  message: string;
  /** The owner's computer, as this run reaches it. */
  computer: (runId: string) => OwnersComputer;
  /** A whole message of the agent. */
  said: (content: string) => void;
  /** Called before the last event, so that nobody who hears it still finds the run alive. */
  ended: () => void;
}

export function startRun({ script, message, computer, said, ended }: Work) {
  const id = randomUUID();
  const events: RunEvent[] = [];
  const bell = makeBell();
  const stopped = new AbortController();
  const pause = (ms: number) => sleep(ms, undefined, { signal: stopped.signal });
  let pieces: string[] = [];
  let openStep: { text: string; metadata: Record<string, unknown> } | undefined;

  function tell(event_type: string, text = '', metadata: Record<string, unknown> = {}) {
    const eventId = `${id}-${events.length + 1}`;
    events.push({ id: eventId, run_id: id, event_type, message: text, metadata, created_at: timeNow() });
    bell.ring();
  }

  function endSpeech() {
    if (!pieces.length) return;
    said(pieces.join(''));
    pieces = [];
    tell('assistant_stream_end');
  }

  function endStep(type = 'tool_completed') {
    if (openStep) tell(type, openStep.text, openStep.metadata);
    openStep = undefined;
  }

  function startStep(text: string, metadata: Record<string, unknown> = {}) {
    endSpeech();
    endStep();
    openStep = { text, metadata: { ...metadata, tool_call_id: randomUUID() } };
    tell('tool_started', text, openStep.metadata);
  }

  async function say(text: string) {
    endStep();
    if (!pieces.length) tell('assistant_stream_start');
    for (const word of text.split(/(?<=\s)(?=\S)/)) {
      pieces.push(word);
      tell('assistant_stream_delta', word, { sequence: pieces.length });
      await pause(15);
    }
  }

  function end(type: RunEnd) {
    if (stopped.signal.aborted) return;
    stopped.abort();
    endStep();
    endSpeech();
    ended();
    tell(type);
  }

  const { can, ask } = computer(id);
  const followed: OwnersComputer = {
    can,
    async ask(kind, payload) {
      startStep(`Asking your computer: ${kind}`, { local_step: { kind, subject: '' } });
      const outcome = await ask(kind, payload);
      endStep(outcome.status === 'completed' ? 'tool_completed' : 'tool_error');
      return outcome;
    },
  };

  async function work() {
    for await (const move of script({ message, pause, computer: followed })) {
      if (stopped.signal.aborted) return;
      if ('say' in move) await say(move.say);
      else startStep(move.step);
    }
    end('run_completed');
  }

  work().catch((failure: unknown) => {
    if (stopped.signal.aborted) return;
    console.error(failure);
    end('run_failed');
  });

  return {
    id,
    end,
    /** What happened after the event `afterId`, then what happens, until the run or the time is over. */
    async *follow(afterId: string, seconds: number, gone: AbortSignal) {
      const deadline = Date.now() + seconds * 1000;
      let next = events.findIndex((event) => event.id === afterId) + 1;
      while (!gone.aborted) {
        for (; next < events.length; next++) yield events[next];
        if (stopped.signal.aborted || Date.now() >= deadline) return;
        await bell.heard(deadline - Date.now(), gone);
      }
    },
  };
}
