// The build room of each account: its conversations with the platform's own builder, and one event stream for all of
// them.
import { randomUUID } from 'node:crypto';
import type { openRunLog } from '../conversations/run-log.ts';
import { makeBell } from '../server/bell.ts';
import { timeNow } from '../server/routes.ts';
import type { ChildJob } from './child-jobs.ts';

export const BUILDER = 'agent-tandrel';

interface Message {
  id: string;
  role: 'user' | 'assistant';
  content: string;
  created_at: string;
  run_id?: string;
  client_request_id?: string;
}

interface Workspace {
  plan?: { title: string; done: number; total: number; steps: { title: string; status: string }[] };
  assignments: { delegation_id: string; goal: string; delegate: string; status: string }[];
  artifacts: { url: string; title: string }[];
  unavailable: string[];
}

export interface Run {
  id: string;
  log: ReturnType<typeof openRunLog>;
  status: 'running' | 'waiting' | 'completed' | 'failed' | 'cancelled';
  isActive(): boolean;
  cancel(): void;
}

export interface RoomConversation {
  id: string;
  title: string;
  messages: Message[];
  workspace: Workspace;
  /** Events of earlier runs, which aren't in `runs`. */
  events: Record<string, unknown>[];
  runs: Run[];
  jobs: ChildJob[];
}

export type Room = ReturnType<typeof openRoom>;

export const newConversation = (title: string, id: string = randomUUID()): RoomConversation => ({
  id,
  title,
  messages: [],
  workspace: { assignments: [], artifacts: [], unavailable: [] },
  events: [],
  runs: [],
  jobs: [],
});

export function say(
  conversation: RoomConversation,
  role: Message['role'],
  content: string,
  more: Partial<Message> = {},
): Message {
  const message = { id: randomUUID(), role, content, created_at: timeNow(), ...more };
  conversation.messages.push(message);
  return message;
}

/** The newest of `conversations` must be the first. */
export function openRoom(conversations: RoomConversation[]) {
  const news: Record<string, unknown>[] = [];
  const bell = makeBell();
  return {
    conversations,
    tell(event: Record<string, unknown>) {
      news.push(event);
      bell.ring();
    },
    async *follow(afterId: string, gone: AbortSignal) {
      const known = news.findLastIndex(({ id }) => id === afterId);
      for (let at = known < 0 ? news.length : known + 1; !gone.aborted;) {
        if (at < news.length) yield news[at++];
        else await bell.heard(20_000, gone);
      }
    },
  };
}
