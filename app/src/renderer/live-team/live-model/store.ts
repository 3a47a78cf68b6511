// The one picture of the open business. Reads of the platform replace its parts whole, so keep no reference to them.
import { keptTexts } from './kept-texts.ts';
import type { Mission, PassiveDelegation, MissionDelegation } from './mission-records.ts';
import type { Agent, Delegation, OpsRecord } from './records.ts';
import type { Status } from './status-names.ts';

/** "owner", "a:" and an agent's id, "e:" and the id of a hand-off to a sub-agent, "fold" or "foldx". */
export type NodeKey = string;

/** What this page says of a node, on top of what the platform knows. */
export interface Overlay {
  /** Missing, the status is the platform's. */
  status?: Status;
  ticker?: string;
  /** In milliseconds; 0 or missing while it has no end. */
  until?: number;
}

export const S = {
  /** In the platform's order, the agent manager included. */
  agents: [] as Agent[],
  byId: new Map<string, Agent>(),
  /** All but the agent manager, which has no card. */
  vis: [] as Agent[],
  hidden: new Set<string>(),
  parentOf: new Map<string, string>(),
  kids: new Map<string, string[]>(),
  /** Ids by name, as `normName` writes it. */
  names: new Map<string, string[]>(),
  ops: new Map<string, OpsRecord>(),
  dels: [] as Delegation[],
  delById: new Map<string, Delegation>(),
  filter: 'all',
  query: '',
  foldOpen: false,
  selected: '',
  missions: new Map<string, Mission>(),
  /** By agent: the conversation that a command from here continues. */
  conv: new Map<string, string>(),
  convLook: new Map<string, Promise<string>>(),
  lastMission: new Map<string, Mission>(),
  /** By agent: what was written and not sent. */
  drafts: keptTexts(),
  live: new Map<NodeKey, Overlay>(),
  passiveLive: new Map<NodeKey, Overlay>(),
  /** When an agent was last seen at work. */
  recent: new Map<string, number>(),
  /** The place in the order that an agent keeps while a command involves it. */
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

/** For what belongs to no single agent: each business has a manager of its own. */
export const teamId = () => managerAgent()?.id ?? '';

/** Paused and archived agents take no command. */
export const isOff = ({ status }: Agent) => status === 'paused' || status === 'archived';
