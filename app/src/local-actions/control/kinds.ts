/** The three kinds by which the platform drives a control session. What they need is read when the first one comes. */
import { textOrJson } from '../../foundation/outside-values.ts';
import type { SelfDecidedRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';

const handle: SelfDecidedRow['handle'] = async (action, signal) =>
  (await import('./handle-action.ts')).handle(action, signal);

/** A session's start, its steps and its end come one after the other. */
const keys = ({ payload }: OutboxAction) => [`control:${textOrJson(payload.session_id)}` as const];

export const controlSession: SelfDecidedRow = {
  keys,
  subject: ({ payload }) => textOrJson(payload.goal),
  handle,
};

export const controlStep: SelfDecidedRow = {
  keys,
  subject: ({ payload }) => textOrJson(payload.op),
  actsAtOnce: true,
  leavesNoRow: true,
  handle,
};

export const controlEnd: SelfDecidedRow = {
  keys,
  subject: ({ payload }) => textOrJson(payload.reason),
  handle,
};
