// The platform refuses a new message while the agent is running. The composer may not know of that run, as it was begun
// on another device or the conversation is still being read. The refused message then joins the run as a correction.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import { MARK, messageOf } from '../../../../shared/error-mark.ts';
import { t } from '../../../words/lookup.ts';
import { isBegun } from '../../ground/place/index.ts';
import { isStopping } from '../run/index.ts';
import type { Outgoing } from './messages-being-sent.ts';

const isRefusedForNow = (failure: unknown) => MARK.exec(messageOf(failure))?.[1] === '409';

/** The id of the run that caused the refusal. Throws the refusal if it had another reason. */
export async function runThatRefused(
  { agentId, conversation, kind }: Outgoing,
  calls: BusinessCalls,
  refusal: unknown,
): Promise<string> {
  const mayBeBusy = kind === 'message' && !isBegun(conversation) && isRefusedForNow(refusal);
  const answer = mayBeBusy
    ? await calls.listMessages(agentId, conversation).catch(() => undefined)
    : undefined;
  if (!answer?.active_run?.id) throw refusal;
  return String(answer.active_run.id);
}

/** Sends the message to the live run as a correction. True if the run accepted it. */
export async function joinRun(
  { id, agentId, conversation, message }: Outgoing,
  runId: string,
  calls: BusinessCalls,
  hasPictures: boolean,
): Promise<boolean> {
  if (isStopping(runId)) return false;
  if (hasPictures) throw new Error(t('steer_image_waits')); // a correction can only be text
  const { steered } = await calls.steerRun(agentId, runId, message, id, conversation);
  return steered !== false;
}
