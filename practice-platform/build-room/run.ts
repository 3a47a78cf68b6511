// One turn of the builder: plays a scene and reports each step to those who follow the run.
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { openRunLog } from '../conversations/run-log.ts';
import { timeNow } from '../server/routes.ts';
import type { ChildJob } from './child-jobs.ts';
import { say, type Room, type RoomConversation, type Run } from './rooms.ts';

export type Scene = (stage: Stage) => Promise<void>;

export interface Approval {
  id: string;
  status: 'pending' | 'approved' | 'rejected';
  run: Run;
  decide(isApproved: boolean): void;
}

/** What a scene (the script of one run) can read and do. */
export interface Stage {
  message: string;
  conversation: RoomConversation;
  runId: string;
  wait(ms: number): Promise<void>;
  tell(type: string, fields?: Record<string, unknown>): void;
  /** Streams a text word by word. It is stored as the answer when the run ends. */
  say(text: string, pieceMs?: number): Promise<void>;
  useTool(tool: string, ms?: number): Promise<void>;
  made(title: string, url: string): void;
  startJob(job: ChildJob): void;
  /** True if the owner approves. */
  askApproval(title: string, detail: string): Promise<boolean>;
  /** Stores what the builder has said so far as a message of its own; what follows becomes another message. */
  answer(): void;
  /** Sends all further events in an unusual form, see `tellOddly`. */
  speakOddly(): void;
}

export class SceneFailed extends Error {}

const PIECE_MS = 35;

export function startRun(
  room: Room,
  conversation: RoomConversation,
  message: string,
  scene: Scene,
  { approvals, onEnd }: { approvals: Map<string, Approval>; onEnd(): void },
) {
  const id = randomUUID();
  const log = openRunLog(id);
  const ending = new AbortController();
  let status: Run['status'] = 'running';
  let spoken = '';
  let pieces = 0;
  let isOdd = false;

  function tell(event_type: string, { message: text = '', ...fields }: Record<string, unknown> = {}) {
    if (isOdd) return tellOddly(event_type, String(text));
    log.add({ event_type, message: text, conversation_id: conversation.id, ...fields });
    const [event] = log.newest('', 1);
    if (event && !event_type.startsWith('assistant_stream')) room.tell(event);
  }

  /** Sends an event in an unusual form: without ids and time zone, with everything but its type inside `metadata`. */
  function tellOddly(type: string, text: string) {
    const event = {
      type: type.replaceAll('_', '.'),
      metadata: { runId: id, conversationId: conversation.id, createdAt: timeNow(), message: text },
    };
    log.add({ ...event, id: undefined, run_id: undefined, created_at: undefined });
    room.tell(event);
  }

  function piece(type: string, text: string, sequence: number) {
    const metadata = { stream_id: `${id}:answer`, sequence };
    log.add({ event_type: type, message: text, metadata });
  }

  const stage: Stage = {
    message,
    conversation,
    runId: id,
    wait: (ms) => pause(ms, undefined, { ref: false, signal: ending.signal }),
    tell,
    async say(text, pieceMs = PIECE_MS) {
      if (!spoken) piece('assistant_stream_start', '', ++pieces);
      for (const word of text.match(/\s*\S+(\s+$)?/g) ?? []) {
        await stage.wait(pieceMs);
        spoken += word;
        piece('assistant_stream_delta', word, ++pieces);
      }
    },
    async useTool(tool, ms = 500) {
      tell('tool_started', { metadata: { tool } });
      await stage.wait(ms);
      tell('tool_completed', { metadata: { tool } });
    },
    made(title, url) {
      tell('tool_completed', { artifact: { id: randomUUID(), title, url }, title });
    },
    startJob(job) {
      conversation.jobs.push(job);
      tell('task_started', {
        child_job_id: job.id,
        ...job.answer(),
        id: `${id}-${job.id}`,
        status: 'running',
      });
    },
    async askApproval(title, detail) {
      const approval_id = randomUUID();
      const decided = new Promise<boolean>((resolve) => {
        approvals.set(approval_id, {
          id: approval_id,
          status: 'pending',
          run,
          decide(isApproved) {
            this.status = isApproved ? 'approved' : 'rejected';
            status = 'running';
            tell(isApproved ? 'approval_approved' : 'approval_rejected', { approval_id, title });
            resolve(isApproved);
          },
        });
      });
      status = 'waiting';
      tell('approval_requested', { approval_id, title, message: detail });
      tell('awaiting_approval', { approval_id, title });
      return decided;
    },
    answer: keepAnswer,
    speakOddly: () => void (isOdd = true),
  };

  function keepAnswer() {
    if (!spoken) return;
    piece('assistant_stream_end', '', ++pieces);
    say(conversation, 'assistant', spoken.trim(), { run_id: id });
    spoken = '';
    tell('assistant_message_persisted');
  }

  async function play() {
    tell('run_started');
    try {
      await stage.wait(150);
      await scene(stage);
      keepAnswer();
      end('completed');
    } catch (failure) {
      if (ending.signal.aborted) return;
      if (!(failure instanceof SceneFailed)) console.error(failure);
      end('failed', String((failure as Error).message));
    }
  }

  function end(as: 'completed' | 'failed' | 'cancelled', text = '') {
    if (['completed', 'failed', 'cancelled'].includes(status)) return;
    status = as;
    tell(`run_${as}`, { message: text });
    log.close();
    onEnd();
  }

  const run: Run = {
    id,
    log,
    get status() {
      return status;
    },
    isActive: () => status === 'running' || status === 'waiting',
    /** Ends the run and stores what was said so far. */
    cancel() {
      ending.abort();
      keepAnswer();
      end('cancelled');
    },
  };
  void play();
  return run;
}
