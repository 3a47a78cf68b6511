// Conversations between owners and agents. With a folder they are stored there and read again at the next start.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { ActivityLogRun } from '../../app/src/shared/records/chat.ts';
import type { Made, Plan } from '../agents/script.ts';
import { keep, readKept } from '../server/kept-file.ts';
import { timeNow } from '../server/routes.ts';

export interface Message {
  id: string;
  role: 'user' | 'assistant';
  content: string;
  status: string;
  run_id?: string;
  delivery_acceptance?: { state: string; task_id?: string };
  execution_routing?: Record<string, unknown>;
  metadata: Record<string, unknown>;
  created_at: string;
}

export type NewMessage = Pick<Message, 'role' | 'content'> & Partial<Message>;

export interface Conversation {
  id: string;
  agent_id: string;
  title: string;
  pinned?: boolean;
  archived?: boolean;
  archived_at?: string;
  unread?: boolean;
  group?: string;
  /** Where the conversation began; the app's own chat if missing. */
  channel?: string;
  /**
   * The last run's result; "working" before the first run. While a run is active, lists of conversations show that
   * run's state.
   */
  outcome?: 'working' | 'done' | 'failed' | 'waiting' | '';
  /** Id of the agent that asked for this work, if it wasn't the owner. */
  handed_on_by?: string;
  /** Id of the run that handed this work on. */
  handed_on_in?: string;
  /** Name of the helper that does the work, if it isn't an agent of the business. */
  helper?: string;
  plan?: Plan;
  messages: Message[];
  /** Runs that have ended, oldest first. */
  runs?: ActivityLogRun[];
  /** What the conversation's runs made, oldest first. */
  artifacts?: (Made & { run_id: string; ts: string })[];
  created_at: string;
  updated_at: string;
}

type Reader = (conversation: Conversation, written: Message[], isNew: boolean) => void;

export type ConversationStore = ReturnType<typeof openConversationStore>;

export function openConversationStore(folder: string, atStart: () => Conversation[]) {
  const file = folder && join(folder, 'conversations.json');
  const kept = file && readKept(file);
  /** Newest first. */
  let all: Conversation[] = Array.isArray(kept) ? kept : atStart();
  let savesLater = false;
  const readers: Reader[] = [];

  function save() {
    if (file && !savesLater) keep(file, all);
  }

  function change(conversation: Conversation, changes: Partial<Conversation>) {
    Object.assign(conversation, changes);
    save();
  }

  function write(conversation: Conversation, ...written: NewMessage[]) {
    const now = timeNow();
    const messages = written.map((one) => ({
      id: randomUUID(),
      status: 'completed',
      metadata: {},
      created_at: now,
      ...one,
    }));
    const isNew = !all.includes(conversation);
    all = [conversation, ...all.filter((other) => other !== conversation)];
    change(conversation, {
      messages: [...conversation.messages, ...messages],
      unread: messages.at(-1)?.role === 'assistant',
      updated_at: now,
    });
    for (const reader of readers) reader(conversation, messages, isNew);
  }

  return {
    all: () => all,
    of: (agentId: string) => all.filter(({ agent_id }) => agent_id === agentId),
    change,
    write,
    onWritten: (reader: Reader) => void readers.push(reader),
    /** Each change writes the whole file. Changes made by `work` are written once, at its end. */
    saveOnce<Result>(work: () => Result): Result {
      savesLater = true;
      try {
        return work();
      } finally {
        savesLater = false;
        save();
      }
    },
    /** Adds conversations that are older than all others. */
    addEarlier(conversations: Conversation[]) {
      all = [...all, ...conversations];
      save();
    },
    /** Adds a conversation as the agent's newest. */
    add(agent_id: string, title: string, messages: NewMessage[] = []) {
      const now = timeNow();
      const conversation: Conversation = {
        id: randomUUID(),
        agent_id,
        title,
        messages: [],
        created_at: now,
        updated_at: now,
      };
      write(conversation, ...messages);
      return conversation;
    },
  };
}
