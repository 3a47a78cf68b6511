// What a message still lacks before it can be sent. The same rules hold for a campaign, each send of a sequence, both
// versions of an A/B test, a test send and the steps of a workflow.
import type { Speech } from '../runtime/index.ts';
import type { MessageForm } from './message-form.ts';
import { chosenTemplate, valuesOf, type MessageTemplate } from './templates.ts';

type MissingPart = 'content' | 'values' | 'version B';

const isBlank = (text: unknown) => !String(text ?? '').trim();
const PICTURES = /<(img|video|hr)\b/i;
const NO_WORDS = /<style[^]*?<\/style>|<[^>]*>|&nbsp;/gi;

/** An emptied editor leaves an empty paragraph, so the only tags that count as content are those in `PICTURES`. */
const isBlankMail = ({ subject, body_html = '' }: MessageForm) =>
  isBlank(subject) || (!PICTURES.test(body_html) && isBlank(body_html.replace(NO_WORDS, '')));

export function missingPartOf(
  message: MessageForm,
  channel = message.channel,
  templates: MessageTemplate[] = [],
): MissingPart | undefined {
  if (channel === 'sms') return isBlank(message.body_text) ? 'content' : undefined;
  if (channel === 'email') {
    const other = message.email_options?.experiment?.variant_b;
    return isBlankMail(message) ? 'content' : other && isBlankMail(other) ? 'version B' : undefined;
  }
  if (message.message_source === 'new' || isBlank(message.template_name)) return 'content';
  return valuesOf(message, chosenTemplate(templates, message)).some(isBlank) ? 'values' : undefined;
}

export const missingPartText = (lack: MissingPart, { say }: Pick<Speech, 'say'>): string =>
  ({
    content: say('Set the message content.'),
    values: say('Fill in every personalized value.'),
    'version B': say('Version B needs a subject and a message.'),
  })[lack];
