// The messages about agents, their conversations and the sidebar.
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
  LeavingMessage,
  StoredDraft,
  MessagePage,
  SentMessage,
} from '../records/chat.ts';
import type { Attention, PendingApproval } from '../records/waiting.ts';
import { asks, tells, type OrUnsupported } from './row.ts';

type InConversation = [agentId: string, conversationId: string];
type Hits = OrUnsupported<{ hits?: ConversationSearchHit[] }>;
/** Any layout may be sent: the platform stores it unchecked, and `sidebar-layout.ts` checks it when reading. */
type SavedLayout = { layout?: Record<string, unknown> };

export const requests = {
  operations: asks<[], { agents?: AgentSummary[] }>().inBusiness('agents:operations'),
  agentGet: asks<[agentId: string], Agent | { agent: Agent }>().inBusiness('agents:get'),
  archivedAgents: asks<[], { agents: Agent[] }>().inBusiness('agents:archived'),
  ensureManager: asks<[], ManagerRef>().inBusiness('agents:manager'),
  marketingAgent: asks<[], { id: string; name: string } | null>().inBusiness('agents:marketing'),
  createAgent: asks<[payload: NewAgent], Agent>().inBusiness('agents:create'),
  generateAgent: asks<[prompt: string, answers?: { q: string; a: string }[]], AgentProposal>().inBusiness(
    'agents:generate',
  ),
  agentIdentity: asks<[agentId: string], AgentIdentity>().inBusiness('agents:identity'),
  agentTeam: asks<[agentId: string], AgentTeam>().inBusiness('agents:team'),
  agentCapabilities: asks<[agentId: string], AgentCapabilities>().inBusiness('agents:capabilities'),
  updateAgent: asks<[agentId: string, payload: AgentChanges]>().inBusiness('agents:update'),
  setAgentManager: asks<[agentId: string, managerId?: string]>().inBusiness('agents:set-manager'),

  listConversations: asks<[agentId: string], { conversations?: ConversationSummary[] }>().inBusiness(
    'agents:conversations',
  ),
  listMessages: asks<InConversation, ConversationMessages>().inBusiness('agents:messages'),
  olderMessages: asks<[...InConversation, beforeId?: string], MessagePage>().inBusiness(
    'agents:messages-page',
  ),
  searchConversations: asks<[agentId: string, query: string], Hits>().inBusiness('agents:search'),
  searchAllConversations: asks<[query: string], Hits>().inBusiness('conversations:search-all'),
  updateConversation: asks<[...InConversation, patch: ConversationPatch], ConversationSummary>().inBusiness(
    'conversations:update',
  ),
  branchConversation: asks<
    [...InConversation, messageId: string],
    OrUnsupported<{ conversation?: { id?: string } }>
  >().inBusiness('conversations:branch'),
  rewindConversation: asks<
    [...InConversation, messageId: string],
    OrUnsupported<{ rewind_id?: string; hidden?: number }>
  >().inBusiness('conversations:rewind'),
  restoreConversation: asks<[...InConversation, rewindId: string], OrUnsupported<object>>().inBusiness(
    'conversations:restore',
  ),
  archivedConversations: asks<[], OrUnsupported<{ conversations?: ArchivedConversation[] }>>().inBusiness(
    'conversations:archived',
  ),

  sidebarLayout: asks<[], SavedLayout>().inBusiness('sidebar:get'),
  sidebarSave: asks<[layout: object | null], SavedLayout>().inBusiness('sidebar:save'),
  sidebarGroups: asks<[], OrUnsupported<{ groups: ConversationGroup[] }>>().inBusiness('sidebar:groups'),
  setSidebarGroups: asks<[groups: ConversationGroup[]], { groups?: ConversationGroup[] }>().inBusiness(
    'sidebar:set-groups',
  ),
  liveDelegations: asks<[], OrUnsupported<{ delegations?: Delegation[] }>>().inBusiness('delegations:live'),
  attention: asks<[], OrUnsupported<Attention>>().inBusiness('attention:list'),
  activityLog: asks<
    InConversation,
    { runs?: ActivityLogRun[]; delegations?: { status?: string }[] }
  >().inBusiness('agents:activity-log'),

  draftRead: asks<
    [account: string, agent: string, conversation?: string],
    StoredDraft & { persistent: boolean }
  >().on('draft:read'),
  draftWrite: asks<
    [account: string, agent: string, conversation: string, draft: StoredDraft],
    { persistent: boolean }
  >().on('draft:write'),
  draftLeaves: asks<[account: string, message: LeavingMessage], void>().on('draft:leaves'),
  draftHasLeft: asks<[account: string, id: string], void>().on('draft:has-left'),
  messagesLeaving: asks<[account: string], LeavingMessage[]>().on('draft:leaving'),
  /** Waits until the message was sent or has failed, and returns the result. */
  sentMessage: asks<[id: string], SentMessage>().on('chat:sent'),
};

export const events = {
  onAttentionChanged:
    tells<[update: Attention & { approvals: number; total: number }]>().on('attention:changed'),
  onBusinessesWaiting: tells<[{ waiting: BusinessWaitingItem[] }]>().on('businesses:waiting'),
  onOpenAgent: tells<[agentId: string]>().on('open-agent'),
  onOpenConversation: tells<[place: { agentId: string; conversationId: string }]>().on('open-conversation'),
  onOpenInBusiness: tells<
    [
      place: {
        businessId: string;
        agentId: string;
        agentName: string;
        conversationId: string;
        approval?: PendingApproval;
      },
    ]
  >().on('open-in-business'),
};
