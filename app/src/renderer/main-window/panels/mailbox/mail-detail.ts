// The open email, as plain text.
import type { MailMessage } from '../../../../shared/records/panel.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { oneWrite } from '../../../controls/one-write.ts';
import { fill, h } from '../../../shared/h.ts';
import { nameControl } from '../../../shared/localized-nodes.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { mailAvatar, mailButton, mailGlyph, type Reading } from './mail-parts.ts';
import { changeMail, mailChoice, mailEvents, mailState, startWriting } from './mail-state.ts';
import { attachedNames, mailFullDate, mailIsolate, mailSubject, mailText, senderOf } from './mail-text.ts';
import { replyThroughAgent } from './reply-through-agent.ts';
import { t } from './words.ts';

export function mailDetail(mail: MailMessage): Reading {
  const answers = (className: string) =>
    [
      mailButton(
        className,
        'reply',
        () => t('mail_reply'),
        () => startWriting('reply', mail),
      ),
      mailButton(
        className,
        'forward',
        () => t('mail_forward'),
        () => startWriting('forward', mail),
      ),
    ] as const;
  const [reply, forward] = answers('ghost');
  const handOver = mailButton(
    'ghost',
    'agent',
    () => t('mail_reply_agent'),
    () => whileBusy(handOver, () => replyThroughAgent(mail)),
  );
  const archive = mailButton(
    'ghost',
    'archive',
    () => t('archive'),
    () => oneWrite(archive, () => archiveMail(mail), { marks: false }),
  );
  // a narrow pane shows only the icons of these buttons
  nameControl(reply, () => t('mail_reply')).classList.add('mail-short');
  nameControl(forward, () => t('mail_forward')).classList.add('mail-short');
  nameControl(archive, () => t('archive')).classList.add('mail-short');
  const flash = flashLine();
  const files = attachedNames(mail);

  const node = h(
    'article.mail-detail',
    h(
      '.mail-toolbar',
      { dataset: { writeRow: '' } },
      mailButton(
        'ghost mail-back',
        'back',
        () => t('back'),
        () => changeMail({ openId: '' }),
      ),
      reply,
      handOver,
      forward,
      mailChoice.folder !== 'archived' && archive,
    ),
    h(
      '.mail-page',
      h('h2', { dir: 'auto', 'data-row-name': '' }, () => mailSubject(mail)),
      mailHead(mail),
      files.length > 0 &&
        h(
          'ul.mail-files',
          files.map((file) => h('li', mailGlyph('clip', 13), h('bdi', file))),
        ),
      h('.mail-body', { dir: 'auto' }, mailText(mail) || '—'),
      h('.mail-actions', answers(''), flash.node),
    ),
  );
  return { node, update: flash.update };
}

export function nothingOpen(): Reading {
  const flash = flashLine();
  const node = h(
    '.empty.mail-pick',
    mailGlyph('stack', 28),
    h('p', () => t('mail_pick')),
    flash.node,
  );
  return { node, update: flash.update };
}

function flashLine() {
  const node = h('p.mail-flash', { role: 'status' });
  function update() {
    const isDue = Date.now() < mailState().flashUntil;
    if (isDue === node.hasChildNodes()) return;
    fill(node, isDue && (() => t('mail_sent_ok')));
    if (isDue) node.scrollIntoView({ block: 'nearest' });
  }
  return { node, update };
}

function mailHead(mail: MailMessage) {
  const { name, address } = senderOf(mail);
  const recipients = (mail.to ?? []).map((one) => mailIsolate(one)).join(', ');
  return h(
    '.mail-head',
    mailAvatar(mail),
    h(
      '.mail-people',
      name
        ? h('p', h('bdi.mail-sender', name), !!address && [' ', h('span.muted', mailIsolate(`<${address}>`))])
        : h('p.mail-sender', mailIsolate(address)),
      h('p.muted', () => `${t('mail_to')}: ${recipients}`),
      !!mail.agent_name && h('span.mail-tag', mailGlyph('agent', 12), h('bdi', mail.agent_name)),
    ),
    h('time', () => mailFullDate(mail.occurred_at)),
  );
}

async function archiveMail({ id }: MailMessage) {
  const own = mailState();
  await qv2OfOpenBusiness().updateMail(id, { is_archived: true });
  if (own !== mailState()) return;
  changeMail({
    messages: own.messages.filter((mail) => mail.id !== id),
    openId: own.openId === id ? '' : own.openId,
  });
  mailEvents.stale.tell();
}
