// All requests of the Core to the platform, and the records that are read from the answers.
import type { PendingApproval } from '../../../shared/records/waiting.ts';
import { route } from '../../../shared/platform-path.ts';
import { serverMs } from '../../shared/platform-time.ts';
import { asList, asNumber, asRecord, asText, listIn, texts, type ScreenContext } from '../host/index.ts';
import { at } from './text.ts';

export type WorkMode = 'ask' | 'auto' | 'full';

export interface Manager {
  id: string;
  name: string;
}

export interface RunEvent {
  id: string;
  type: string;
  at: number;
  title: string;
  message: string;
  metadata: Record<string, unknown>;
}

export interface Message {
  id: string;
  role: string;
  content: string;
  run: string;
  at: number;
  /** Whether the message is a remark made during the work, which the final answer replaces. */
  isNote: boolean;
}

export interface Question {
  question: string;
  many: boolean;
  options: string[];
}

export interface PastConversation {
  id: string;
  title: string;
  state: string;
  at: number;
}

/** A piece of work that one agent has given to another agent. */
export interface Handoff {
  id: string;
  parentRun: string;
  run: string;
  /** The agent to which the work was given. */
  who: string;
  /** The agent of `run` and `conversation`: `who`, or a helper that exists only within a run. */
  agent: string;
  name: string;
  goal: string;
  state: string;
  status: string;
  conversation: string;
  at: number;
}

export interface MadeFile {
  url: string;
  title: string;
  kind: string;
  tool: string;
}

export interface AgentRun {
  id: string;
  status: string;
  conversation: string;
  isOwners: boolean;
}

export interface Approval extends PendingApproval {
  run_id?: string;
}

export interface AgentAtWork {
  id: string;
  fullName: string;
  role: string;
  avatar: string;
  isWorking: boolean;
}

export type Calls = ReturnType<typeof coreCalls>;

export function coreCalls(ctx: ScreenContext) {
  const { get, api } = ctx;
  const workModeIn = (answer: unknown): WorkMode => {
    const mode = asText(asRecord(answer).mode);
    return mode === 'auto' || mode === 'full' ? mode : 'ask';
  };

  return {
    async findManager(): Promise<Manager> {
      const answer = asRecord(await api('ASK', '/api/agents/manager', {}));
      const manager = { id: asText(answer.agent_id), name: asText(answer.name) };
      if (!manager.id) throw new Error('no manager');
      return manager;
    },
    workMode: async () => workModeIn(await get('/api/agents/work-mode')),
    changeWorkMode: async (mode: WorkMode) => workModeIn(await api('PUT', '/api/agents/work-mode', { mode })),

    async startChat(manager: string, message: string, conversation: string) {
      const answer = asRecord(
        await api('POST', route`/api/agents/${manager}/chat/start`, {
          message,
          conversation_id: conversation,
          channel: 'agent_chat',
          metadata: {
            source_ui: 'core_screen',
            surface: 'desktop',
            ui_language: ctx.lang,
            ask_card: true,
          },
        }),
      );
      return {
        conversation: asText(asRecord(answer.conversation).id),
        receipt: asText(answer.ack),
        run: asText(answer.followup_run_id) || asText(answer.run_id),
      };
    },

    /** The events of a run, oldest first. */
    async runEvents(agent: string, run: string): Promise<RunEvent[]> {
      const events = listIn(await get(route`/api/agents/${agent}/runs/${run}/events?limit=200`), 'events');
      // the platform answers newest first; reversing keeps the order of events of the same millisecond
      return events
        .map(readEvent)
        .reverse()
        .sort((one, other) => one.at - other.at);
    },

    async messages(agent: string, conversation: string, limit: number): Promise<Message[]> {
      const path = route`/api/agents/${agent}/conversations/${conversation}/messages?limit=${limit}`;
      return listIn(await get(path), 'messages').map(readMessage);
    },

    async conversations(manager: string): Promise<PastConversation[]> {
      const answer = await get(route`/api/agents/${manager}/conversations?limit=200`);
      return listIn(answer, 'conversations')
        .map(asRecord)
        .filter(({ actor_type }) => actor_type === 'owner')
        .map(({ id, title, live_state, updated_at }) => ({
          id: asText(id),
          title: asText(title),
          state: asText(live_state),
          at: at(asText(updated_at)),
        }));
    },

    async openingQuestions(conversation: string): Promise<Question[]> {
      return readQuestions(
        asRecord(await get(route`/api/agents/opening-questions?conversation_id=${conversation}`)).opening,
      );
    },

    async approvals(): Promise<Approval[]> {
      const answer = await get(route`/api/agents/approvals?status=pending&limit=100&lang=${ctx.lang}`);
      return (listIn(answer, 'approvals') as Approval[]).filter(({ id }) => id);
    },
    /** Returns the run in which the work goes on, if the platform names it. */
    async decide(id: string, yes: boolean): Promise<string> {
      const path = route`/api/agents/approvals/${id}/${yes ? 'approve' : 'reject'}`;
      return asText(asRecord(await api('POST', path, { note: '', execute: yes })).live_run_id);
    },

    async agentsAtWork(): Promise<AgentAtWork[]> {
      return listIn(await get('/api/agents/operations?limit=200'), 'agents')
        .map(asRecord)
        .flatMap((row) => {
          const agent = asRecord(row.agent);
          const { is_agent_manager, avatar_url, ai_avatar_url } = asRecord(agent.metadata);
          const isGone = ['archived', 'deleted'].includes(asText(agent.status));
          if (!asText(agent.id) || is_agent_manager === true || isGone) return [];
          return {
            id: asText(agent.id),
            fullName: asText(agent.name),
            role: asText(agent.role),
            avatar: asText(avatar_url) || asText(ai_avatar_url),
            isWorking: asNumber(row.working_now_count) > 0 || row.activity_state === 'working',
          };
        });
    },

    async handoffs(hours: number, limit: number): Promise<Handoff[]> {
      const answer = await get(route`/api/agents/delegations/live?hours=${hours}&limit=${limit}`);
      return listIn(answer, 'delegations').map(readHandoff);
    },

    /** The files in an agent's conversation, newest first. */
    async madeFiles(agent: string, conversation: string): Promise<MadeFile[]> {
      const path = route`/api/agent-artifacts?agent_id=${agent}&conversation_id=${conversation}&limit=60`;
      return listIn(await get(path), 'artifacts')
        .map(asRecord)
        .map(({ url, title, kind, tool }) => ({
          url: asText(url),
          title: asText(title),
          kind: asText(kind),
          tool: asText(tool),
        }));
    },

    async runs(agent: string): Promise<AgentRun[]> {
      return listIn(await get(route`/api/agents/${agent}/runs?light=1&limit=10`), 'runs')
        .map(asRecord)
        .map(({ id, status, conversation_id, actor_type }) => ({
          id: asText(id),
          status: asText(status),
          conversation: asText(conversation_id),
          isOwners: actor_type === 'owner',
        }));
    },

    /** Turns a recording into the `text` of a request. `transcript` is what was said, word for word. */
    async transcribe(agent: string, sound: Blob) {
      const data = new Uint8Array(await sound.arrayBuffer());
      const file = { field: 'file', name: 'voice.webm', type: sound.type, data };
      const answer = asRecord(await ctx.upload(route`/api/agents/${agent}/attach`, [file], { caption: '' }));
      return { text: asText(answer.text), transcript: asText(answer.transcript) };
    },

    /** Sends a note into a run. Returns false if the run no longer takes notes. */
    steer: async (agent: string, run: string, note: string) =>
      asRecord(await api('POST', route`/api/agents/${agent}/runs/${run}/steer`, { note })).steered === true,
  };
}

export const readQuestions = (opening: unknown): Question[] =>
  asList(opening)
    .map(asRecord)
    .map(({ question, many, options }) => ({
      question: asText(question),
      many: many === true,
      options: asList(options).map(asText),
    }));

function readEvent(entry: unknown): RunEvent {
  const { event_type, created_at, metadata } = asRecord(entry);
  return {
    ...texts(entry, 'id', 'title', 'message'),
    type: asText(event_type),
    at: serverMs(asText(created_at)),
    metadata: asRecord(metadata),
  };
}

function readMessage(entry: unknown): Message {
  const { run_id, created_at, metadata } = asRecord(entry);
  return {
    ...texts(entry, 'id', 'role', 'content'),
    run: asText(run_id),
    at: at(asText(created_at)),
    isNote: Boolean(asRecord(metadata).not_completion),
  };
}

function readHandoff(entry: unknown): Handoff {
  const one = asRecord(entry);
  const who = asText(one.delegate_agent_id);
  return {
    ...texts(one, 'id', 'goal', 'status'),
    parentRun: asText(one.parent_run_id),
    run: asText(one.run_id),
    who,
    agent: asText(one.run_agent_id) || who,
    name: asText(one.delegate_name),
    state: asText(one.live_state),
    conversation: asText(one.conversation_id),
    at: serverMs(asText(one.created_at)),
  };
}
