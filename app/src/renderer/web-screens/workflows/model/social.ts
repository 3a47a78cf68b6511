// Limits of messages on Instagram and Facebook.
import { asList, asRecord, asText } from '../../../screens/host/index.ts';
import type { Speech } from '../../runtime/index.ts';
import type { Data, JourneyNode } from './graph.ts';

export interface SocialButton {
  type: 'reply' | 'url';
  title: string;
  url?: string;
}

export const MOST_BUTTONS = 3;
export const TITLE_LENGTH = 20;
export const LINK_LENGTH = 500;
export const textLimit = (hasButtons: boolean) => (hasButtons ? 640 : 1000);

export const isLink = (text: string) => /^https:\/\/\S{3,}$/.test(text);

/** Adds "https://" to a web address that lacks it, such as "bakery.example". */
export const completeLink = (text: string) =>
  !text || /^[a-z][a-z0-9+.-]*:/i.test(text) ? text : `https://${text}`;

export const socialButtons = (data: Data): SocialButton[] =>
  asList(data.buttons).map((one) => {
    const { type, title, url } = asRecord(one);
    return type === 'url'
      ? { type: 'url', title: asText(title), url: asText(url) }
      : { type: 'reply', title: asText(title) };
  });

/** An empty `image_url` means that the owner wants to send an image, but hasn't entered its link yet. */
export const isImageMessage = (data: Data) =>
  !!asText(data.image_url) || (data.image_url === '' && !asText(data.body) && !asList(data.buttons).length);

export function socialMessageProblems(
  { type, data }: Pick<JourneyNode, 'type' | 'data'>,
  label: string,
  say: Speech['say'],
): string[] {
  if (type !== 'social_message') return [];
  const problem = (text: string) => `${label}: ${text}`;
  if (isImageMessage(data))
    return isLink(asText(data.image_url))
      ? []
      : [problem(say('the image needs a link that starts with https://'))];

  const [body, buttons] = [asText(data.body), socialButtons(data)];
  const limit = textLimit(!!buttons.length);
  const titles = buttons.map(({ title }) => title.trim().toLowerCase());
  const written = titles.filter(Boolean);
  return [
    !body.trim() && say('write the message'),
    body.length > limit && say('the message is too long, up to {limit} characters', { limit }),
    titles.includes('') && say('a button has no text'),
    titles.some((title) => title.includes('{{')) && say('a button text cannot hold a variable'),
    new Set(written).size < written.length && say('two buttons have the same text'),
    buttons.some(({ type: kind, url = '' }) => kind === 'url' && !isLink(url)) &&
      say('a link button needs a link that starts with https://'),
  ]
    .filter((text) => text !== false)
    .map(problem);
}
