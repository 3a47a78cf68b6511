// The brief of an agent that is being set up: what the agent is for and how it works. The agent manager, an AI of the
// platform, fills the brief in while the owner chats with it.
import { asList, asRecord, asText, texts } from '../../../screens/host/index.ts';

export interface AgentSetupState {
  audience: 'internal' | 'public' | '';
  primary_channel: 'workspace' | 'whatsapp';
  agent_name: string;
  use_case: string;
  call_handling: string;
  business_context: string;
  language: string;
  voice_tone: string;
  selected_integrations: string[];
  transfer_phone: string;
  selected_agent_phone: string;
  selected_agent_phone_label: string;
  summary: string;
  current_step: string;
  ready_to_finish: boolean;
  manager_conversation_id: string;
}

const TEXTS = [
  ...(['agent_name', 'use_case', 'call_handling', 'business_context', 'language', 'voice_tone'] as const),
  ...(['transfer_phone', 'selected_agent_phone', 'selected_agent_phone_label', 'summary'] as const),
  ...(['current_step', 'manager_conversation_id'] as const),
] as const;

/** Reads the brief in the agent manager's answer. Fields that the answer leaves out stay as they were. */
export function readSetupState(value: unknown, before: AgentSetupState): AgentSetupState {
  if (!value) return before;
  const given = asRecord(value);
  const { audience, primary_channel, selected_integrations, ready_to_finish } = given;
  return {
    ...before,
    ...Object.fromEntries(TEXTS.filter((key) => key in given).map((key) => [key, asText(given[key])])),
    ...((audience === 'internal' || audience === 'public' || audience === '') && { audience }),
    ...((primary_channel === 'workspace' || primary_channel === 'whatsapp') && { primary_channel }),
    ...(Array.isArray(selected_integrations) && { selected_integrations: selected_integrations.map(asText) }),
    ...(typeof ready_to_finish === 'boolean' && { ready_to_finish }),
  };
}

export type InitialSetup = Partial<Pick<AgentSetupState, 'audience' | 'primary_channel' | 'use_case'>>;

export const agentOnboarding = (agent: unknown) => asRecord(asRecord(asRecord(agent).metadata).onboarding);
export const agentBehavior = (agent: unknown) =>
  asText(asRecord(asRecord(asRecord(agent).metadata).behavior).type);

export function agentSetupFromAgent(
  agent: unknown,
  initial: InitialSetup,
  language: string,
): AgentSetupState {
  const saved = agentOnboarding(agent);
  const { id, name } = asRecord(agent);
  const first = id ? {} : initial;
  const text = (key: string) => asText(saved[key]);
  return {
    audience: (agentBehavior(agent) || first.audience || '') as AgentSetupState['audience'],
    primary_channel: (text('primary_channel') ||
      first.primary_channel ||
      'workspace') as AgentSetupState['primary_channel'],
    agent_name: text('agent_name') || asText(name),
    use_case: text('use_case') || first.use_case || '',
    ...texts(saved, 'call_handling', 'business_context', 'voice_tone', 'summary', 'manager_conversation_id'),
    language: text('language') || language,
    selected_integrations: asList(saved.selected_integrations).map(asText),
    transfer_phone: asText(asRecord(saved.human_transfer).phone),
    selected_agent_phone: '',
    selected_agent_phone_label: '',
    current_step: text('current_step') || 'audience',
    ready_to_finish: !!saved.completed_at,
  };
}

export const isAgentSetupReady = (state: AgentSetupState) =>
  !!state.audience &&
  !!state.use_case.trim() &&
  !!state.call_handling.trim() &&
  (!state.selected_integrations.includes('human_transfer') || !!state.transfer_phone);

export interface SetupQuickReply {
  label: string;
  message: string;
  compose: boolean;
}

export const readQuickReply = (value: unknown): SetupQuickReply => {
  const { label, message, compose } = asRecord(value);
  return { label: asText(label), message: asText(message), compose: compose === true };
};

export const chipText = ({ message, label }: SetupQuickReply) => (message || label).trim();

/** Whether a suggested reply is only the beginning of a message, which the owner completes. */
export const isComposeChip = (chip: SetupQuickReply) =>
  chip.compose || /(:|：|\.\.\.|…)$/.test(chipText(chip));

export function composeChipText(chip: SetupQuickReply, typed: string): string {
  const [text, own] = [chipText(chip), typed.trim()];
  return own.startsWith(text) ? typed : `${text} ${own}`;
}

export interface SetupChecklistItem {
  id: string;
  status: string;
}

export const readChecklistItem = (value: unknown): SetupChecklistItem => ({
  id: asText(asRecord(value).id),
  status: asText(asRecord(value).status),
});

/** The checklist that follows from the brief, shown until the agent manager has sent its own. */
export const checklistOf = (state: AgentSetupState): SetupChecklistItem[] =>
  [
    { id: 'audience', isDone: !!state.audience },
    { id: 'use_case', isDone: !!state.use_case },
    { id: 'calls', isDone: !!state.call_handling },
    { id: 'channel', isDone: !!state.primary_channel },
  ].map(({ id, isDone }) => ({ id, status: isDone ? 'done' : '' }));

export const requestedConnections = ({ selected_integrations }: AgentSetupState) =>
  selected_integrations.filter((id) => !['web_search', 'human_transfer'].includes(id)).length;

export interface AgentSetupCompletion {
  /** The agent's record, as the platform sent it. */
  agent: Record<string, unknown>;
  /** Points that the owner should still look at. */
  requirements: { id: string; label: string }[];
}

export const readCompletion = (answer: unknown): AgentSetupCompletion => ({
  agent: asRecord(asRecord(answer).agent),
  requirements: asList(asRecord(answer).setup_requirements).map((one) => ({
    id: asText(asRecord(one).id),
    label: asText(asRecord(one).label),
  })),
});
