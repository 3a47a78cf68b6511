// Checks when a campaign's messages go out, and makes the request's fields for several sends in a row (a sequence).
import type { Speech } from '../runtime/index.ts';
import { missingPartOf, missingPartText } from './missing-parts.ts';
import type { MessageForm } from './message-form.ts';
import type { MessageTemplate } from './templates.ts';

/** One send of a sequence. */
export interface SequenceStep {
  name?: string;
  timing: 'absolute' | 'relative';
  /** As typed in the date field, in the campaign's time zone. */
  send_at?: string;
  /** Minutes from the sequence's reference date, which the owner sets for all its sends; negative before that date. */
  offset_minutes?: number;
  /** The fields in which this send's message differs from the campaign's; none if it sends the campaign's message. */
  content?: MessageForm;
}

/**
 * When a campaign's messages go out, with all times as typed, in the campaign's time zone. For a new field, the
 * compiler asks for a default and for the code that sends it. `departure-times.ts` calculates with these times. In
 * `campaigns/`, `timing.tsx` sets them, `steps.ts` checks them, and `leavingSummary` explains them before the owner
 * confirms. In `outreach/sends/`, `campaign-records.ts` reads them, `send-card.tsx` and `campaign-details.tsx` show
 * them, and `resuming.ts` checks whether they have passed. The practice platform has them in `outreach/sends/` too.
 */
export interface SendTimes {
  /** "immediate", "scheduled", "sequence", "spread" or "window". */
  send_strategy: string;
  send_window_timezone: string;
  send_window_start_at: string;
  send_window_end_at: string;
  spread_hours?: string | number;
}

export interface ScheduleForm extends MessageForm, Partial<SendTimes> {
  reference_at?: string;
  sequence_steps?: SequenceStep[];
}

export const MOST_SENDS = 24;
const LONGEST_OFFSET = 365 * 1440;

const messageFields = (channel = ''): (keyof MessageForm)[] =>
  channel === 'email'
    ? ['subject', 'body_html', 'body_text', 'email_options']
    : channel === 'sms'
      ? ['body_text']
      : ['template_name', 'template_language', 'template_params', 'header_media_url'];

/** Returns the first problem as a sentence, or undefined. */
export function validateSendSchedule(
  form: ScheduleForm,
  { say }: Pick<Speech, 'say'>,
  channel = form.channel,
  templates?: MessageTemplate[],
): string | undefined {
  const { send_strategy, send_window_start_at, sequence_steps: steps = [] } = form;
  if (send_strategy === 'scheduled' && !send_window_start_at) return say('Choose a send date and time.');
  if (send_strategy !== 'sequence') return undefined;
  if (!steps.length || steps.length > MOST_SENDS) return say('Add between 1 and 24 sends.');
  for (const [at, step] of steps.entries()) {
    const problem = problemOf(step, form, { say }, channel, templates);
    if (problem) return say('Send {0}: {1}', [at + 1, problem]);
  }
  return undefined;
}

function problemOf(
  { timing, send_at, offset_minutes, content }: SequenceStep,
  form: ScheduleForm,
  { say }: Pick<Speech, 'say'>,
  channel?: string,
  templates?: MessageTemplate[],
): string | undefined {
  if (timing === 'absolute' && !send_at) return say('Choose a date and time.');
  if (
    timing === 'relative' &&
    (!form.reference_at ||
      !Number.isInteger(offset_minutes) ||
      Math.abs(offset_minutes ?? 0) > LONGEST_OFFSET)
  )
    return say('Choose a reference date and a valid interval.');
  const message: MessageForm = { ...form, ...content };
  if (channel === 'whatsapp_template' && message.message_source === 'new')
    return say('Select an approved message.');
  const lack = missingPartOf(message, channel, templates);
  return lack && missingPartText(lack, { say });
}

/** The fields that describe a sequence. Every request has both, empty if the campaign is no sequence. */
export function sequencePayload(form: ScheduleForm) {
  if (form.send_strategy !== 'sequence') return { reference_at: '', sequence_steps: [] };
  return {
    reference_at: form.reference_at ?? '',
    sequence_steps: (form.sequence_steps ?? []).map((step) => ({
      name: step.name ?? '',
      timing: step.timing,
      send_at: step.send_at ?? '',
      offset_minutes: step.offset_minutes ?? 0,
      content: Object.fromEntries(
        messageFields(form.channel)
          .filter((key) => step.content && Object.hasOwn(step.content, key))
          .map((key) => [key, step.content![key]]),
      ),
    })),
  };
}
