// The connection that is looked at, and what must have happened before it may act on real events.
import type { EventConnection, readEvent } from './connection-plan.ts';

export interface OpenConnection {
  connection: EventConnection;
  /** Its steps as the owner edits them. */
  plan: string;
  /** What the sample event would do, by the steps as they are. */
  preview?: unknown;
  events: ReturnType<typeof readEvent>[];
}

export const json = (value: unknown) => JSON.stringify(value, null, 2);

export const hasEditedPlan = ({ plan, connection }: OpenConnection) => plan !== json(connection.config);

/** Steps that were edited stay, if it is the same connection's. */
export function openConnection(now: OpenConnection | undefined, connection: EventConnection): OpenConnection {
  const same = now?.connection.id === connection.id ? now : undefined;
  const plan = same && hasEditedPlan(same) ? same.plan : json(connection.config);
  return { connection, plan, events: same?.events ?? [] };
}

/** Other steps, or another sample, were never tried. */
export const untried = ({ preview: _, ...now }: OpenConnection): OpenConnection => now;

/** Only what was tried as it is saved. */
export const mayActivate = (now: OpenConnection) => !hasEditedPlan(now) && now.preview !== undefined;
