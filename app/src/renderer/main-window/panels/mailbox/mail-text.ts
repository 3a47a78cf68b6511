// The texts shown for an email: its body, its sender and its recipients.
import type { MailMessage } from '../../../../shared/records/panel.ts';
import { inOneLine } from '../../../../shared/short-text.ts';
import { serverDate } from '../../../shared/platform-time.ts';
import { isolate } from '../../../words/isolate.ts';
import { fmtDate } from '../../../words/relative-time.ts';
import { stateOfVisit } from '../../ground/place/index.ts';
import { htmlAsText } from './html-text.ts';
import { t } from './words.ts';

/** Converted HTML texts by email id, so that each is parsed only once. */
const htmlTexts = stateOfVisit('business', () => new Map<string, string>());
const beginnings = stateOfVisit('business', () => new Map<string, string>());
const PREVIEW_LENGTH = 160;

const isOutgoing = ({ direction }: MailMessage) => direction === 'outbound';

export const isUnread = (mail: MailMessage) => !isOutgoing(mail) && mail.is_read !== true;

export function mailText(mail: MailMessage): string {
  const { id, safe_body, text_body, html_body } = mail;
  if (!isOnlyMarkup(mail)) return (mail.content_redacted ? safe_body : text_body) ?? '';
  const text = htmlTexts().get(id) ?? htmlAsText(html_body ?? '');
  htmlTexts().set(id, text);
  return text;
}

const isOnlyMarkup = ({ content_redacted, text_body, html_body }: MailMessage) =>
  !content_redacted && !text_body && !!html_body;

/** Whether `mailPreview` must parse HTML first, which is slow. */
export const needsParsing = (mail: MailMessage) => isOnlyMarkup(mail) && !beginnings().has(mail.id);

export function mailPreview(mail: MailMessage): string {
  if (!isOnlyMarkup(mail))
    return inOneLine(mailText(mail).trimStart().slice(0, 4000)).slice(0, PREVIEW_LENGTH);
  const beginning = beginnings().get(mail.id) ?? beginningOf(mail.html_body ?? '');
  beginnings().set(mail.id, beginning);
  return beginning;
}

/** The first words of an HTML text. Long HTML is parsed only as far as the preview needs. */
function beginningOf(html: string): string {
  for (let length = 4000; ; length *= 4) {
    const words = inOneLine(htmlAsText(html.slice(0, length)));
    // cutting the HTML may break its last part, so some text must follow the preview
    if (words.length > 2 * PREVIEW_LENGTH || length >= html.length) return words.slice(0, PREVIEW_LENGTH);
  }
}

export const mailSubject = ({ subject }: MailMessage) => subject || t('no_title');

export const mailIsolate = (text = '') => (text ? isolate(text) : '');

/** The address that a reply goes to. */
export const correspondent = (mail: MailMessage) => (isOutgoing(mail) ? mail.to?.[0] : mail.from_email) ?? '';

export const senderOf = (mail: MailMessage) =>
  isOutgoing(mail)
    ? { name: mail.agent_name ?? '', address: mail.agent_email_address ?? '' }
    : { name: mail.from_name ?? '', address: mail.from_email ?? '' };

export const nameAndAddress = ({ name, address }: { name: string; address: string }) =>
  name && address ? `${name} <${address}>` : name || address;

/** The first line of the email's row: its sender, or the recipients of a sent email. */
export function mailWho(mail: MailMessage): string {
  if (!isOutgoing(mail)) return mail.from_name || mail.from_email || '—';
  const bare = (mail.to ?? []).map((one) => mailIsolate(/<([^<>]+)>/.exec(one)?.[1] ?? one));
  return `${t('mail_to')}: ${bare.join(', ')}`;
}

export function mailInitial(mail: MailMessage): string {
  const name = (!isOutgoing(mail) && mail.from_name) || correspondent(mail);
  return /[\p{L}\p{N}]/u.exec(name)?.[0].toUpperCase() ?? '·';
}

export function mailHue(mail: MailMessage): number {
  const key = correspondent(mail) || (!isOutgoing(mail) && mail.from_name) || '';
  return [...key].reduce((hue, sign) => (hue * 31 + sign.codePointAt(0)!) % 360, 0);
}

export const mailFullDate = (time?: string) =>
  Number.isNaN(serverDate(time).getTime()) ? '' : fmtDate(time);

export const attachedNames = ({ attachments }: Pick<MailMessage, 'attachments'>): string[] =>
  (attachments ?? []).flatMap(({ filename, name }) => filename || name || []);
