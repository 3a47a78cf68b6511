// The routes that this screen calls, and the records made from the answers.
import { agentNameText } from '../../../shared/agent-role-text.ts';
import { route } from '../../../shared/platform-path.ts';
import type { PendingApproval } from '../../../shared/records/waiting.ts';
import { roleLabel } from '../../words/role-label.ts';
import { asList, asNumber, asRecord, asText, listIn, type ScreenContext } from '../host/index.ts';

export interface Agent {
  id: string;
  name: string;
  role: string;
}

export interface VoiceSession {
  /** Missing for an agent, whose instructions are composed by the platform. */
  instructions?: string;
  voice: string;
  mode: 'build' | 'agent' | 'chat';
  agent_id?: string;
  approval_mode: 'voice' | 'click';
}

export interface BuildReport {
  session_id: string;
  prompt: string;
  app_id: string;
  job_id: string;
  status: 'done' | 'error';
  file_count: number;
  duration_ms: number;
}

export interface BuildTurn {
  role: 'user' | 'assistant';
  content: string;
}

export interface Approval extends PendingApproval {
  id: string;
  action_json?: string;
  action_type?: string;
  type?: string;
}

export interface MeetingConfig {
  enabled: boolean;
  /** The voices to choose from. Empty when the platform names none. */
  voices: string[];
  max_agents: number;
}

export interface MeetingTurn {
  agents: Agent[];
  transcript: { speaker: string; text: string }[];
  directive: string;
  directed_agent_id: string;
}

export type Calls = ReturnType<typeof voiceCalls>;

export function voiceCalls({ api, get, stream }: ScreenContext) {
  return {
    async agents(): Promise<Agent[]> {
      return listIn(await get('/api/agents'), 'agents')
        .map(asRecord)
        .filter(({ status }) => status !== 'archived')
        .map(({ id, name, role }) => ({
          id: asText(id),
          name: agentNameText(asText(name)),
          role: roleLabel(asText(role)),
        }));
    },

    /** A key for one voice call with the realtime model. */
    async mintKey(session: VoiceSession) {
      const { value, model } = asRecord(await api('ASK', '/api/voice/session', session));
      return { key: asText(value), model: asText(model) || 'gpt-realtime' };
    },

    async startBuild(instruction: string, history: BuildTurn[], app: string) {
      const answer = asRecord(
        await api(
          'POST',
          '/api/generate/start-job',
          {
            prompt: instruction,
            display_prompt: instruction,
            provider: 'auto',
            conversation_history: history,
            current_page: '',
            selected_file: '',
            discuss_only: false,
            viewport_mode: 'desktop',
            stream_mode: 'lean',
          },
          { 'X-App-Id': app || 'local' },
        ),
      );
      return { job: asText(answer.job_id), app: asText(answer.app_id) };
    },
    buildEvents: (job: string, onEvent: Parameters<typeof stream>[1]) =>
      stream(route`/api/generate/job/${job}/stream`, onEvent),
    reportBuild: (report: BuildReport) => api('ASK', '/api/voice/log', report),

    /** Sends a message to an agent. Returns the agent's reply and the id of the conversation. */
    async tellAgent(agent: string, message: string, conversation?: string) {
      const answer = asRecord(
        await api('POST', route`/api/agents/${agent}/chat`, {
          message,
          ...(conversation !== undefined && { conversation_id: conversation }),
          channel: 'voice',
        }),
      );
      return {
        reply: replyIn(answer),
        conversation: asText(asRecord(answer.conversation).id) || asText(answer.conversation_id),
      };
    },
    async pendingApprovals(agent: string): Promise<Approval[]> {
      const answer = await get(route`/api/agents/approvals?status=pending&agent_id=${agent}&limit=100`);
      return (listIn(answer, 'approvals') as Approval[]).filter(({ id }) => id);
    },
    decide: (id: string, isApproved: boolean) =>
      isApproved
        ? api('POST', route`/api/agents/approvals/${id}/approve`, { execute: true })
        : api('POST', route`/api/agents/approvals/${id}/reject`, { note: 'נדחה בשיחה קולית' }),

    async meetingConfig(): Promise<MeetingConfig> {
      const { enabled, voices, max_agents } = asRecord(await get('/api/voice/meeting/config'));
      return {
        enabled: Boolean(enabled),
        voices: asList(voices).map(asText).filter(Boolean),
        max_agents: asNumber(max_agents),
      };
    },
    async nextTurn(turn: MeetingTurn) {
      const { agent_id, name, text } = asRecord(await api('POST', '/api/voice/meeting/turn', turn));
      return { agent: asText(agent_id), name: asText(name), text: asText(text) };
    },
  };
}

/** The platform's answers have several formats. The first text found counts. */
function replyIn(answer: Record<string, unknown>): string {
  const last = asList(answer.messages)
    .map(asRecord)
    .findLast(({ role }) => role === 'assistant');
  const given = [asRecord(answer.result).reply, last?.content, answer.reply, answer.message, answer.text];
  return given.map((one) => asText(one).trim()).find(Boolean) ?? '';
}
