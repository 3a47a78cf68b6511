// The page's data about the open business. Each read replaces whole parts of `S`: keep no references to them.
import { unsentTexts } from './unsent-texts.ts';
import type { Mission, PassiveDelegation, MissionDelegation } from './mission-records.ts';
import type { Agent, Delegation, OpsRecord } from './records.ts';
import type { Status } from './status-names.ts';

/**
 * The key of a card or button of the team: "owner", "a:" and an agent's id, "e:" and the id of work handed to a
 * sub-agent, or "fold" and "foldx" for the buttons that show and hide idle agents.
 */
export type NodeKey = string;

/** What this page shows on a card instead of the platform's status. */
export interface Overlay {
  /** The status to show; if missing, the platform's status applies. */
  status?: Status;
  ticker?: string;
  /** When this override expires, in milliseconds since 1970; 0 or missing for never. */
  until?: number;
}

/** All that this page knows about the team and its work. */
export const S = {
  /** All agents in the platform's order, including the agent manager. */
  agents: [] as Agent[],
  byId: new Map<string, Agent>(),
  /** All agents except the agent manager, which has no card. */
  vis: [] as Agent[],
  hidden: new Set<string>(),
  parentOf: new Map<string, string>(),
  kids: new Map<string, string[]>(),
  /** Agents' ids by name, in the form of `normName`. */
  names: new Map<string, string[]>(),
  ops: new Map<string, OpsRecord>(),
  dels: [] as Delegation[],
  delById: new Map<string, Delegation>(),
  filter: 'all',
  query: '',
  foldOpen: false,
  selected: '',
  missions: new Map<string, Mission>(),
  /** Maps each agent's id to the conversation that the next command to the agent continues. */
  conv: new Map<string, string>(),
  convLook: new Map<string, Promise<string>>(),
  lastMission: new Map<string, Mission>(),
  /** Unsent messages by agent. */
  drafts: unsentTexts(),
  live: new Map<NodeKey, Overlay>(),
  passiveLive: new Map<NodeKey, Overlay>(),
  /** Maps each agent's id to the time when the agent was last seen at work. */
  recent: new Map<string, number>(),
  /**
   * The rank that each agent had among its siblings when a command began to involve the agent. It is kept until the
   * command ends.
   */
  frozen: new Map<string, number>(),
  ephByKey: new Map<NodeKey, PassiveDelegation | MissionDelegation>(),
  passive: {
    eph: [] as PassiveDelegation[],
    mates: [] as PassiveDelegation[],
    fading: [] as PassiveDelegation[],
  },
  passiveSeen: new Map<string, PassiveDelegation>(),
  netFails: 0,
  fixture: null as Record<string, unknown> | null,
  ready: false,
};

export const agentKey = (id: string): NodeKey => `a:${id}`;
export const agentOfKey = (key: NodeKey) => (key.startsWith('a:') ? S.byId.get(key.slice(2)) : undefined);

export const isManager = (agent: Agent) => agent.meta.is_agent_manager === true;
export const managerAgent = () => S.agents.find(isManager);

/** The agent manager's id, which identifies the business: each has its own manager. Empty until the agents are read. */
export const teamId = () => managerAgent()?.id ?? '';

/** True if the agent is paused or archived, and so accepts no commands. */
export const isOff = ({ status }: Agent) => status === 'paused' || status === 'archived';
