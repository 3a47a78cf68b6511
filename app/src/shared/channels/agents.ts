// Agents, their conversations and the sidebar.
import type {
  ConversationMessages,
  ConversationPatch,
  ConversationSummary,
  MessagePage,
} from '../chat-records.ts';
import type { Agent, AgentSummary, ManagerRef } from '../records.ts';
import type { Attention, BusinessItem } from '../waiting-records.ts';
import { asks, tells } from './row.ts';

type InConversation = [agentId: string, conversationId: string];

export const requests = {
  operations: asks<[], { agents?: AgentSummary[] }>().on('agents:operations'),
  agentGet: asks<[agentId: string]>().on('agents:get'),
  archivedAgents: asks<[], { agents: Agent[] }>().on('agents:archived'),
  ensureManager: asks<[], ManagerRef>().on('agents:manager'),
  marketingAgent: asks<[], { id: string; name: string } | null>().on('agents:marketing'),
  createAgent: asks<[payload: { name: string; role?: string; persona?: string }]>().on('agents:create'),
  generateAgent: asks<[prompt: string, answers?: { q: string; a: string }[]]>().on('agents:generate'),
  agentIdentity: asks<[agentId: string]>().on('agents:identity'),
  agentTeam: asks<[agentId: string]>().on('agents:team'),
  agentCapabilities: asks<[agentId: string]>().on('agents:capabilities'),
  updateAgent: asks<[agentId: string, payload: object]>().on('agents:update'),
  setAgentManager: asks<[agentId: string, managerId?: string]>().on('agents:set-manager'),

  listConversations: asks<[agentId: string], { conversations?: ConversationSummary[] }>().on(
    'agents:conversations',
  ),
  listMessages: asks<InConversation, ConversationMessages>().on('agents:messages'),
  olderMessages: asks<[...InConversation, beforeId?: string], MessagePage>().on('agents:messages-page'),
  searchConversations: asks<[agentId: string, query: string]>().on('agents:search'),
  searchAllConversations: asks<[query: string]>().on('conversations:search-all'),
  updateConversation: asks<[...InConversation, patch: ConversationPatch], ConversationSummary>().on(
    'conversations:update',
  ),
  branchConversation: asks<[...InConversation, messageId: string]>().on('conversations:branch'),
  rewindConversation: asks<[...InConversation, messageId: string]>().on('conversations:rewind'),
  restoreConversation: asks<[...InConversation, rewindId: string]>().on('conversations:restore'),
  archivedConversations: asks().on('conversations:archived'),

  sidebarLayout: asks().on('sidebar:get'),
  sidebarSave: asks<[layout: object | null]>().on('sidebar:save'),
  sidebarGroups: asks<[], { groups: { id: string; name: string }[]; unsupported?: true }>().on(
    'sidebar:groups',
  ),
  setSidebarGroups: asks<[groups: { id: string; name: string }[]]>().on('sidebar:set-groups'),
  liveDelegations: asks().on('delegations:live'),
  attention: asks().on('attention:list'),
  activityLog: asks<InConversation>().on('agents:activity-log'),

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
  onBusinessesWaiting: tells<[{ waiting: BusinessItem[] }]>().on('businesses:waiting'),
  onOpenAgent: tells<[agentId: string]>().on('open-agent'),
  onOpenConversation: tells<[place: { agentId: string; conversationId: string }]>().on('open-conversation'),
  onOpenInBusiness:
    tells<[place: { businessId: string; agentId: string; agentName: string; conversationId: string }]>().on(
      'open-in-business',
    ),
};
