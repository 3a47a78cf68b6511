// The message of a step in the form of a template, so that the preview can show it.
import { asList, asRecord, asText } from '../../../screens/host/index.ts';
import type { MessageTemplate, TemplateButton, TemplateComponent } from '../../messages/templates.ts';
import { normalizeNodeType, type Data, type JourneyNode } from './graph.ts';

export interface MessagePreview {
  template?: Pick<MessageTemplate, 'components'> & Partial<Pick<MessageTemplate, 'body_text'>>;
  params: string[];
  mediaUrl: string;
}

const MOST_READ = 10;
const MOST_REPLIES = 3;

export function messagePreviewOf(
  { type, data }: Pick<JourneyNode, 'type' | 'data'>,
  templates: MessageTemplate[],
): MessagePreview | undefined {
  const kind = normalizeNodeType(type);
  if (kind === 'whatsapp_template')
    return {
      template: templateOf(data, templates),
      params: asList(data.template_params).map(asText),
      mediaUrl: asText(data.header_media_url),
    };
  return kind === 'whatsapp_message' ? freeMessage(data) : undefined;
}

/** The template of a step's message. None if several WhatsApp accounts have different texts under the same name. */
function templateOf(data: Data, templates: MessageTemplate[]) {
  const [name, account] = [asText(data.template_name), asText(data.sender_waba_id)];
  const language = asText(data.template_language) || 'he';
  const matching = templates.filter(
    (one) =>
      (one.name || one.template_name) === name &&
      one.language === language &&
      (!account || one.waba_id === account),
  );
  const content = ({ components, body_text }: MessageTemplate) =>
    JSON.stringify(components.length ? components : body_text);
  return new Set(matching.map(content)).size === 1 ? matching[0] : undefined;
}

function freeMessage(data: Data): MessagePreview {
  const text = (...keys: string[]) => keys.map((key) => asText(data[key])).find(Boolean) ?? '';
  const mediaUrl = text('media_url', 'image_url', 'header_media_url');
  const media =
    text('media_type') || (text('image_url') && 'image') || text('message_type', 'type') || 'text';

  const [links, replies]: [string[], TemplateButton[]] = [[], []];
  for (const one of asList(data.buttons).slice(0, MOST_READ)) {
    const button = asRecord(one);
    const label = (asText(button.text) || asText(button.label)).trim().slice(0, 20);
    const isLink = ['url', 'link'].includes(asText(button.type).toLowerCase()) && asText(button.url);
    if (label && isLink) links.push(`${label}: ${isLink}`);
    else if (label && replies.length < MOST_REPLIES) replies.push({ type: 'QUICK_REPLY', text: label });
  }

  const isAudio = media === 'audio';
  const heads = ['image', 'video', 'document'].includes(media) || (isAudio && !replies.length);
  const isVoice = isAudio && !!mediaUrl && !replies.length;
  const body = isVoice ? '' : [text('body', 'text'), ...links].filter(Boolean).join('\n');
  const footer = text('footer').slice(0, 60);
  const components: TemplateComponent[] = [{ type: 'BODY', text: body }];
  if (mediaUrl && heads)
    components.unshift({ type: 'HEADER', format: media.toUpperCase(), filename: text('filename') });
  if (replies.length && footer) components.push({ type: 'FOOTER', text: footer });
  if (replies.length) components.push({ type: 'BUTTONS', buttons: replies });
  return { template: { components }, params: [], mediaUrl };
}
