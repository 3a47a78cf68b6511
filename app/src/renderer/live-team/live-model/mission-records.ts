// Records of the owner's commands from this page, and of work that agents hand on.
import type { RunEvent } from './records.ts';

export type Timer = ReturnType<typeof setTimeout>;

export type RunState =
  'running' | 'pending' | 'approval' | 'input' | 'completed' | 'failed' | 'blocked' | 'cancelled';
export type MissionResult = Exclude<RunState, 'running' | 'pending'> | 'stale';

interface Answer {
  id: string;
  content: string;
  /** When the answer came: `at` by the platform's clock, `localAt` by this page's clock. */
  at: number;
  localAt: number;
}

/** A conversation between the owner and an agent, also while its id isn't known yet. */
export interface Conversation {
  /** Empty until the platform has accepted the first message, and while the agent's last conversation is looked up. */
  id: string;
  /** True if the owner wants a new conversation; false once the platform has accepted its first message. */
  isNew: boolean;
}

export interface Mission {
  id: string;
  at: number;
  agentId: string;
  /** The text of the command, and of every message that joined its run. */
  texts: string[];
  mode: 'live' | 'demo' | 'replay';
  runState: RunState;
  /** Id of the command's run; empty until the platform has accepted the command. */
  runId: string;
  convId: string;
  /** When the platform stored the owner's message; 0 while unknown. */
  userAt: number;
  /** Id of the newest event that was read. */
  cursor: string;
  seen: Set<string>;
  queue: RunEvent[];
  pumping: boolean;
  dels: Map<string, MissionDelegation>;
  answer?: Answer;
  /** An answer that came before all handed-on work was done. */
  interim?: Answer;
  /** The agent's confirmation of what it has understood. */
  ack?: { text: string; msgId: string };
  lastEv: number;
  finished: boolean;
  result?: { state: MissionResult };
  needMsgs: boolean;
  msgBusy: boolean;
  pollT?: Timer;
  followT?: Timer;
  answerTries: number;
  reviewSince: number;
  lastDelDoneAt: number;
  /** Until this time a newer answer may still come. */
  watchUntil: number;
  /** True while the command is shown on its way from the owner to its agent. */
  ownerPulse: boolean;
  hint?: { label: string; icon?: string; prompt?: string };
}

export type DelegationState = 'queued' | 'running' | 'input' | 'done' | 'failed' | 'blocked';

/** Work that the run of an owner's command (`mission`) hands on to another agent or a sub-agent. */
export interface MissionDelegation {
  id: string;
  parentId: string;
  mission: Mission;
  name: string;
  goal: string;
  /** Id of the agent that does the work, as the run names it; empty if the run names none. */
  execId: string;
  status: DelegationState;
  t: number;
  /** True if a card shows the work. */
  materialized: boolean;
  /** Id of the agent whose card shows the work; empty if the work gets a card of its own, as a sub-agent's does. */
  targetId: string;
  key: string;
  /** True if the work has a card of its own, for a sub-agent. */
  eph: boolean;
  gone: boolean;
  doneAt: number;
  childRunId: string;
  childCursor: string;
  childBusy: boolean;
  pulsed: boolean;
}

/** Handed-on work that no command from this page started. */
export interface PassiveDelegation {
  id: string;
  passive: true;
  parentId: string;
  name: string;
  goal: string;
  status: DelegationState;
  targetId: string;
  key: string;
  eph: boolean;
  /** When the cards stop showing the work; 0 while it is active. */
  fadeAt: number;
  doneAt: number;
}

/** States in which handed-on work is over. */
export const FINAL_DEL: ReadonlySet<string> = new Set<DelegationState>(['done', 'failed', 'blocked']);
