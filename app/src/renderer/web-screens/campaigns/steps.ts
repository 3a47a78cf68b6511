// The steps of the composer in their order, and what each of them needs before the campaign can be confirmed.
import { missingPartOf, missingPartText } from '../messages/missing-parts.ts';
import { selectedSenderIds } from '../messages/message-form.ts';
import { departureOf } from '../messages/departure-times.ts';
import { validateSendSchedule } from '../messages/send-schedule.ts';
import type { MessageTemplate } from '../messages/templates.ts';
import type { Speech } from '../runtime/index.ts';
import { campaignSavePayload, isWhatsApp, type CampaignForm } from './campaign-form.ts';

export type StepId = 'delivery' | 'message' | 'audience' | 'reply' | 'timing' | 'review';

/** The steps of a campaign. Only WhatsApp replies can be handled, so another chosen channel has no "reply". */
export const stepsOf = (form: CampaignForm): StepId[] => [
  ...(['delivery', 'message', 'audience'] as const),
  ...(isWhatsApp(form) || !form.channel ? (['reply'] as const) : []),
  ...(['timing', 'review'] as const),
];

export function firstStep(form: CampaignForm, openedFor = ''): StepId {
  return openedFor === 'email' || selectedSenderIds(form).length ? 'message' : 'delivery';
}

const isBlank = (text = '') => !text.trim();

/** Says what is missing or wrong in a step, one thing at a time; undefined if the step is complete. */
export function checkComposerStep(
  step: StepId,
  form: CampaignForm,
  { say }: Pick<Speech, 'say'>,
  isEditing = false,
  templates?: MessageTemplate[],
): string | undefined {
  const { channel, sms_options } = form;
  const lack = missingPartOf(form, channel, templates);
  switch (step) {
    case 'delivery':
      return isWhatsApp(form) && !selectedSenderIds(form).length
        ? say('Choose a sender in Delivery.')
        : undefined;
    case 'message':
      if (isWhatsApp(form) && form.message_source === 'new')
        return say(
          'Submit your message for approval and select it once approved, or choose an existing message.',
        );
      if (isBlank(form.name)) return say('Give this campaign a name.');
      if (channel === 'sms')
        return lack || !sms_options?.connection_id || !sms_options.from_number
          ? say('Choose an SMS account, sender and message.')
          : undefined;
      if (lack === 'content')
        return channel === 'email' ? say('Add the subject and message.') : say('Choose an approved message.');
      return lack && missingPartText(lack, { say });
    case 'audience':
      return form.audience_scope === 'lists' && !form.list_ids.length
        ? say('Select at least one list, or choose all contacts.')
        : undefined;
    case 'reply':
      if (form.reply_mode === 'agent' && !form.reply_agent_id)
        return say('Choose the agent that will reply.');
      return form.reply_mode === 'workflow' && !form.reply_workflow_id
        ? say('Choose and save a conversation flow.')
        : undefined;
    case 'timing':
      if (isEditing && ['immediate', 'sequence'].includes(form.send_strategy))
        return say('Choose a date for this existing send. Create a new campaign for a sequence.');
      return (
        validateSendSchedule(form, { say }, channel, templates) ??
        pacingProblem(form, { say }) ??
        (departureOf(campaignSavePayload(form)) ? undefined : say('Choose a send date and time.'))
      );
    case 'review':
      return undefined;
  }
}

export interface CheckContext {
  audience: { isLoading: boolean; error: string };
  /** Whether the flow that handles replies has unsaved changes. */
  isFlowEdited?: boolean;
  isEditing?: boolean;
  /** The templates of the sender. */
  templates?: MessageTemplate[];
}

/** What keeps the campaign from being confirmed, and the step in which the owner can fix it. */
export function whatIsMissing(
  form: CampaignForm,
  { audience, isFlowEdited = false, isEditing = false, templates }: CheckContext,
  speech: Pick<Speech, 'say'>,
): { problem: string; step?: StepId } | undefined {
  const { say } = speech;
  if (!form.channel) return { problem: say('Choose WhatsApp, email or SMS.'), step: 'delivery' };
  for (const step of stepsOf(form)) {
    const problem =
      checkComposerStep(step, form, speech, isEditing, templates) ??
      (step === 'reply' && isFlowEdited
        ? say('Your changes to the conversation flow aren’t saved. Save them in the flow editor first.')
        : undefined);
    if (problem) return { problem, step };
  }
  const isCounted = !audience.isLoading && !audience.error;
  return isCounted ? undefined : { problem: say('Wait for the audience check before saving.') };
}

/** The problem with the times of a campaign that is sent gradually: a time is missing, or the end is too early. */
function pacingProblem(form: CampaignForm, { say }: Pick<Speech, 'say'>): string | undefined {
  const { send_strategy, spread_hours, send_window_start_at, send_window_end_at } = form;
  if (!['spread', 'window'].includes(send_strategy)) return undefined;
  if (send_strategy === 'spread' && !send_window_end_at)
    return Number(spread_hours) > 0 ? undefined : say('Enter how many hours sending may take.');
  if (!send_window_start_at) return say('Choose a send date and time.');
  const leaving = departureOf(campaignSavePayload(form));
  return leaving && leaving.last > leaving.first
    ? undefined
    : say('Choose an end that’s after the start and hasn’t passed.');
}
