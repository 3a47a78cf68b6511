/** An action that an agent asks of this computer, and its outcome for the platform. */
import { textOrJson } from '../foundation/outside-values.ts';
import { platformNow } from '../platform/clock.ts';
import { segment } from '../shared/platform-path.ts';
import type { ActionOrigin, ActionStatus } from '../shared/records/action.ts';

export interface OutboxAction extends ActionOrigin {
  id: string;
  kind: string;
  /** The arguments as the agent wrote them: any field may be missing or of any type. */
  payload: Record<string, unknown>;
  /** When the action expires, in seconds since 1970; 0 when there is no deadline. */
  expires_at: number;
  device_id: string;
}

export interface Outcome {
  status: ActionStatus;
  result: Record<string, unknown> | null;
  /** A sentence for the agent; empty when the action was completed. */
  error: string;
}

/** An action whose claim had no answer. The journal has no payloads, so the platform must send the payload again. */
export type Reclaimed = Pick<OutboxAction, 'id' | 'kind' | 'device_id' | 'run_id'>;

/** An action that is being handled. */
export interface Handling {
  /** Whether the platform gave the action to this computer. Never rejects. */
  claimed: Promise<boolean>;
  /** Resolves when the action has been reported or wasn't claimed. */
  done: Promise<void>;
}

/** How long a claim or a report waits for the platform's answer. */
export const CALL_LIMIT = 30_000;

/** Reads an action that the platform sent. Unknown fields are left out. */
export function readAction(sent: unknown): OutboxAction {
  const fields: Record<string, unknown> = Object(sent);
  return {
    id: textOrJson(fields.id),
    kind: textOrJson(fields.kind),
    payload: { ...(typeof fields.payload === 'object' ? fields.payload : {}) },
    agent_id: textOrJson(fields.agent_id),
    agent_name: textOrJson(fields.agent_name),
    run_id: textOrJson(fields.run_id),
    conversation_id: textOrJson(fields.conversation_id),
    expires_at: Number(textOrJson(fields.expires_at)) || 0,
    device_id: textOrJson(fields.device_id),
  };
}

export function originOf({ agent_id, agent_name, run_id, conversation_id }: OutboxAction): ActionOrigin {
  return { agent_id, agent_name, run_id, conversation_id };
}

export function expired({ expires_at }: OutboxAction): boolean {
  return expires_at > 0 && expires_at * 1000 < platformNow();
}

export function actionRoute(id: string, step: 'claim' | 'complete' | 'state' | 'note'): string {
  return `/api/desktop/actions/${segment(id)}/${step}`;
}
