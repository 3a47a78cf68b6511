// The initial content of an email form.
import type { MailMessage } from '../../../../shared/records/panel.ts';
import { correspondent, mailFullDate, mailText, nameAndAddress, senderOf } from './mail-text.ts';
import { t } from './words.ts';

export type MailKind = 'new' | 'reply' | 'forward';

export interface MailFields {
  to: string;
  subject: string;
  body: string;
}

export function prefill(kind: MailKind, mail?: MailMessage): MailFields {
  if (!mail) return { to: '', subject: '', body: '' };
  const subject = mail.subject ?? '';
  if (kind === 'reply')
    return { to: correspondent(mail), subject: /^re:/i.test(subject) ? subject : `Re: ${subject}`, body: '' };
  const body = [
    '',
    '',
    `---------- ${t('mail_fwd_header')} ----------`,
    `${t('mail_from')}: ${nameAndAddress(senderOf(mail))}`,
    `${t('mail_date')}: ${mailFullDate(mail.occurred_at)}`,
    `${t('mail_subject')}: ${subject}`,
    `${t('mail_to')}: ${(mail.to ?? []).join(', ')}`,
    '',
    mailText(mail),
  ].join('\n');
  return { to: '', subject: /^fwd?:/i.test(subject) ? subject : `Fwd: ${subject}`, body };
}
