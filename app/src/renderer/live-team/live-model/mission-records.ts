// A command that the owner gave from this page, and the work that agents hand on.
import type { RunEvent } from './records.ts';

export type Timer = ReturnType<typeof setTimeout>;

export type RunState =
  'running' | 'pending' | 'approval' | 'input' | 'completed' | 'failed' | 'blocked' | 'cancelled';
export type MissionResult = Exclude<RunState, 'running' | 'pending'> | 'stale';

export interface Answer {
  id: string;
  content: string;
  /** By the platform's clock, and by this page's. */
  at: number;
  localAt: number;
}

export interface Mission {
  id: string;
  at: number;
  agentId: string;
  /** The command, and every message that joined its run. */
  texts: string[];
  mode: 'live' | 'demo' | 'replay';
  runState: RunState;
  /** Empty until the platform has accepted the command. */
  runId: string;
  convId: string;
  /** When the platform stored the owner's message; 0 while unknown. */
  userAt: number;
  /** The newest event that was read. */
  cursor: string;
  seen: Set<string>;
  queue: RunEvent[];
  pumping: boolean;
  dels: Map<string, MissionDelegation>;
  answer?: Answer;
  /** An answer that came while colleagues were still at work. */
  interim?: Answer;
  /** What the agent understood. */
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
  /** Until then a newer answer may still come. */
  watchUntil: number;
  /** The command is on its way to its agent. */
  ownerPulse: boolean;
  hint?: { label: string; icon?: string; prompt?: string };
}

export type DelegationState = 'queued' | 'running' | 'input' | 'done' | 'failed' | 'blocked';

/** Work that the run of a mission hands on. */
export interface MissionDelegation {
  id: string;
  parentId: string;
  mission: Mission;
  name: string;
  goal: string;
  /** The agent that does it, when the run names one. */
  execId: string;
  status: DelegationState;
  t: number;
  /** It has a place on the board. */
  materialized: boolean;
  /** Empty for a sub-agent. */
  targetId: string;
  key: string;
  eph: boolean;
  gone: boolean;
  doneAt: number;
  childRunId: string;
  childCursor: string;
  childBusy: boolean;
  pulsed: boolean;
}

/** Work handed on that no command of this page began. */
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
  /** 0 while it is active. */
  fadeAt: number;
  doneAt: number;
}

/** The states that end a delegation. */
export const FINAL_DEL: ReadonlySet<string> = new Set<DelegationState>(['done', 'failed', 'blocked']);
