// The connection to another system that the owner is editing, and whether it may be activated.
import type { EventConnection, readEvent } from './connection-plan.ts';

export interface OpenConnection {
  connection: EventConnection;
  /** The connection's steps as JSON, as the owner edits them. */
  plan: string;
  /** What the sample event would do. Missing until the current steps and sample were tested. */
  preview?: unknown;
  events: ReturnType<typeof readEvent>[];
}

export const json = (value: unknown) => JSON.stringify(value, null, 2);

export const hasEditedPlan = ({ plan, connection }: OpenConnection) => plan !== json(connection.config);

/** Opens a connection. If it was open already, its events and the steps that the owner has edited stay. */
export function openConnection(now: OpenConnection | undefined, connection: EventConnection): OpenConnection {
  const same = now?.connection.id === connection.id ? now : undefined;
  const plan = same && hasEditedPlan(same) ? same.plan : json(connection.config);
  return { connection, plan, events: same?.events ?? [] };
}

/** Drops the test result, which doesn't hold for other steps or another sample. */
export const withoutTestResult = ({ preview: _, ...now }: OpenConnection): OpenConnection => now;

/** Whether the connection may be activated: its steps have to be saved and tested. */
export const mayActivate = (now: OpenConnection) => !hasEditedPlan(now) && now.preview !== undefined;
