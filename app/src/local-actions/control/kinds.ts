/** The three kinds of action that drive a control session. Their code is loaded at first use. */
import { textOrJson } from '../../foundation/outside-values.ts';
import type { SelfDecidedRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';

const handle: SelfDecidedRow['handle'] = async (action, signal) =>
  (await import('./handle-action.ts')).handle(action, signal);

/** The actions of one session run one after the other. */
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
