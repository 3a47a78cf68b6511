// The statuses that a card can show, and the toolbar's filter for each status.
import type { DelegationState } from './mission-records.ts';

const buckets = {
  working: 'working',
  waiting: 'working',
  queued: 'working',
  attention: 'attention',
  input: 'attention',
  approval: 'attention',
  error: 'error',
  failed: 'error',
  blocked: 'error',
  ongoing: 'ongoing',
  idle: 'idle',
  off: 'idle',
  done: 'idle',
} as const;

export type Status = keyof typeof buckets;
export type Bucket = (typeof buckets)[Status];

/** The filters of the toolbar, besides "all". */
export const BUCKETS: readonly Bucket[] = ['working', 'attention', 'error', 'ongoing', 'idle'];

export const bucketOf = (status: string): Bucket => buckets[status as Status] ?? 'idle';
export const isWorkingSt = (status: string) => status === 'working' || status === 'waiting';

const delegationStates: Record<string, DelegationState> = {
  queued: 'queued',
  completed: 'done',
  done: 'done',
  blocked: 'blocked',
  cancelled: 'failed',
  canceled: 'failed',
  error: 'failed',
  failed: 'failed',
  awaiting_user_input: 'input',
};

/** Translates the platform's status of handed-on work. */
export const mapDelStatus = (status: string): DelegationState =>
  delegationStates[status.toLowerCase()] ?? 'running';
