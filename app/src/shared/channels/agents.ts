// Agents, their conversations and the sidebar.
import type {
  AgentCapabilities,
  AgentChanges,
  AgentIdentity,
  AgentProposal,
  AgentTeam,
  ConversationGroup,
  Delegation,
  NewAgent,
} from '../records/agent.ts';
import type { Agent, AgentSummary, ManagerRef } from '../records/basics.ts';
import type { BusinessWaitingItem } from '../records/business.ts';
import type {
  ActivityLogRun,
  ArchivedConversation,
  ConversationMessages,
  ConversationPatch,
  ConversationSearchHit,
  ConversationSummary,
  MessagePage,
} from '../records/chat.ts';
import type { Attention } from '../records/waiting.ts';
import { asks, tells, type OrUnsupported } from './row.ts';

type InConversation = [agentId: string, conversationId: string];
type Hits = OrUnsupported<{ hits?: ConversationSearchHit[] }>;
/** The platform keeps whatever it was given: the sidebar makes sense of it. */
type SavedLayout = { layout?: Record<string, unknown> };

export const requests = {
  operations: asks<[], { agents?: AgentSummary[] }>().on('agents:operations'),
  agentGet: asks<[agentId: string], Agent | { agent: Agent }>().on('agents:get'),
  archivedAgents: asks<[], { agents: Agent[] }>().on('agents:archived'),
  ensureManager: asks<[], ManagerRef>().on('agents:manager'),
  marketingAgent: asks<[], { id: string; name: string } | null>().on('agents:marketing'),
  createAgent: asks<[payload: NewAgent], Agent>().on('agents:create'),
  generateAgent: asks<[prompt: string, answers?: { q: string; a: string }[]], AgentProposal>().on(
    'agents:generate',
  ),
  agentIdentity: asks<[agentId: string], AgentIdentity>().on('agents:identity'),
  agentTeam: asks<[agentId: string], AgentTeam>().on('agents:team'),
  agentCapabilities: asks<[agentId: string], AgentCapabilities>().on('agents:capabilities'),
  updateAgent: asks<[agentId: string, payload: AgentChanges]>().on('agents:update'),
  setAgentManager: asks<[agentId: string, managerId?: string]>().on('agents:set-manager'),

  listConversations: asks<[agentId: string], { conversations?: ConversationSummary[] }>().on(
    'agents:conversations',
  ),
  listMessages: asks<InConversation, ConversationMessages>().on('agents:messages'),
  olderMessages: asks<[...InConversation, beforeId?: string], MessagePage>().on('agents:messages-page'),
  searchConversations: asks<[agentId: string, query: string], Hits>().on('agents:search'),
  searchAllConversations: asks<[query: string], Hits>().on('conversations:search-all'),
  updateConversation: asks<[...InConversation, patch: ConversationPatch], ConversationSummary>().on(
    'conversations:update',
  ),
  branchConversation: asks<
    [...InConversation, messageId: string],
    OrUnsupported<{ conversation?: { id?: string } }>
  >().on('conversations:branch'),
  rewindConversation: asks<
    [...InConversation, messageId: string],
    OrUnsupported<{ rewind_id?: string; hidden?: number }>
  >().on('conversations:rewind'),
  restoreConversation: asks<[...InConversation, rewindId: string], OrUnsupported<object>>().on(
    'conversations:restore',
  ),
  archivedConversations: asks<[], OrUnsupported<{ conversations?: ArchivedConversation[] }>>().on(
    'conversations:archived',
  ),

  /** These four may name the business: a change is saved for the one it was made in, whichever is open by then. */
  sidebarLayout: asks<[businessId?: string], SavedLayout>().on('sidebar:get'),
  sidebarSave: asks<[layout: object | null, businessId?: string], SavedLayout>().on('sidebar:save'),
  sidebarGroups: asks<[businessId?: string], OrUnsupported<{ groups: ConversationGroup[] }>>().on(
    'sidebar:groups',
  ),
  setSidebarGroups: asks<
    [groups: ConversationGroup[], businessId?: string],
    { groups?: ConversationGroup[] }
  >().on('sidebar:set-groups'),
  liveDelegations: asks<[], OrUnsupported<{ delegations?: Delegation[] }>>().on('delegations:live'),
  attention: asks<[], OrUnsupported<Attention>>().on('attention:list'),
  activityLog: asks<InConversation, { runs?: ActivityLogRun[]; delegations?: { status?: string }[] }>().on(
    'agents:activity-log',
  ),

  draftRead: asks<
    [account: string, agent: string, conversation?: string],
    { text: string; persistent: boolean }
  >().on('draft:read'),
  draftWrite: asks<
    [account: string, agent: string, conversation?: string, text?: string],
    { persistent: boolean }
  >().on('draft:write'),
};

export const events = {
  onAttentionChanged:
    tells<[update: Attention & { approvals: number; total: number }]>().on('attention:changed'),
  onBusinessesWaiting: tells<[{ waiting: BusinessWaitingItem[] }]>().on('businesses:waiting'),
  onOpenAgent: tells<[agentId: string]>().on('open-agent'),
  onOpenConversation: tells<[place: { agentId: string; conversationId: string }]>().on('open-conversation'),
  onOpenInBusiness:
    tells<[place: { businessId: string; agentId: string; agentName: string; conversationId: string }]>().on(
      'open-in-business',
    ),
};
