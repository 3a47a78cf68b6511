// The list of emails. The arrow keys move through it, and an opened email is marked as read.
import type { MailMessage } from '../../../../shared/records/panel.ts';
import { h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { grownList } from '../../../shared/long-list.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { relTime } from '../../../words/relative-time.ts';
import { lowerMailBadge } from './mail-badge.ts';
import { mailAvatar, mailGlyph } from './mail-parts.ts';
import { changeMail, leavingDraft, mailChoice, mailEvents, mailState } from './mail-state.ts';
import { isUnread, mailPreview, mailSubject, mailWho, needsParsing } from './mail-text.ts';
import { whenInSight } from './when-in-sight.ts';
import { t } from './words.ts';

export function mailList() {
  const list = h('.mail-rows', { role: 'listbox', ariaLabel: () => t('mailbox_title'), onkeydown: walk });
  const none = h('p.empty');
  const later = whenInSight();
  const rows = grownList(list, rowsById<MailMessage>(list, (mail) => mailRow(mail, later), list).show);
  const whenOtherChoice = whenDifferent();

  /** The email's row, also if the list hadn't drawn it yet. */
  function rowOf(id?: string) {
    rows.reach((mail) => mail.id === id);
    return ([...list.children] as HTMLElement[]).find(({ dataset }) => dataset.id === id);
  }

  function walk(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const { messages } = mailState();
    const at = messages.findIndex(({ id }) => id === (event.target as HTMLElement).dataset.id);
    const next = rowOf((messages[at < 0 ? 0 : at + step] ?? messages[at])?.id);
    next?.focus();
    next?.click();
  }

  function paint() {
    const { messages, agent, openId } = mailState();
    let anew = false;
    whenOtherChoice([mailChoice, agent], () => (anew = true));
    rows.show(messages, { anew });
    // the Tab key stops only once: at the open email, else at the list
    list.tabIndex = openId && rowOf(openId) ? -1 : 0;
    list.classList.toggle('of-one', agent !== '');
    list.hidden = !messages.length;
    none.hidden = !list.hidden;
    localize(none, () => t(mailChoice.search ? 'mail_no_match' : 'no_mail'));
  }

  function focus(id: string) {
    (rowOf(id) ?? list).focus();
  }

  return { nodes: [list, none], paint, focus };
}

function mailRow(first: MailMessage, later: ReturnType<typeof whenInSight>) {
  let mail = first;
  const preview = h('span.mail-preview', { dir: 'auto' });
  const row = h(
    'button.list-row.mail-row',
    { type: 'button', role: 'option', onclick: () => leavingDraft(() => open(mail)) },
    mailAvatar(mail),
    h(
      'span.meta',
      h(
        'span.mail-top',
        h('span.mail-who', { dir: 'auto' }, () => mailWho(mail)),
        !!mail.agent_name && h('bdi.mail-tag', mail.agent_name),
        !!mail.attachments?.length &&
          h('span', { role: 'img', ariaLabel: () => t('mail_has_attachments') }, mailGlyph('clip', 13)),
        h('time', () => relTime(mail.occurred_at)),
      ),
      h('span.mail-subject', { dir: 'auto' }, () => mailSubject(mail)),
      preview,
    ),
  );

  const paintPreview = () => void (preview.textContent = mailPreview(mail));
  const showPreview = () => (needsParsing(mail) ? later(row, paintPreview) : paintPreview());
  showPreview();

  function update(now: MailMessage) {
    const isNew = now !== mail;
    mail = now;
    if (isNew) showPreview();
    const isOpen = mail.id === mailState().openId;
    row.classList.toggle('unread', isUnread(mail));
    row.ariaDescription = isUnread(mail) ? t('mail_is_unread') : null;
    row.classList.toggle('active', isOpen);
    row.ariaSelected = String(isOpen);
    row.tabIndex = isOpen ? 0 : -1;
  }
  update(mail);
  return { row, update };
}

function open(mail: MailMessage) {
  if (isUnread(mail)) void markRead(mail);
  changeMail({ openId: mail.id, flashUntil: 0 });
}

/** Marks an email as read at once; the counts follow when it is saved. If that fails, it is unread again. */
async function markRead(mail: MailMessage) {
  const own = mailState();
  const { counts, agentCounts } = own;
  const isArchived = mailChoice.folder === 'archived';
  mail.is_read = true;
  try {
    await qv2OfOpenBusiness().updateMail(mail.id, { is_read: true });
  } catch {
    mail.is_read = false;
    return mailEvents.changed.tell();
  }
  if (own !== mailState()) return;
  // reads the counts again if only the platform knows them: for archived mail, or if a new list came during the save
  if (counts !== own.counts || isArchived) return mailEvents.stale.tell();
  for (const count of [counts, agentCounts[mail.agent_id ?? '']]) if (count?.unread) count.unread--;
  lowerMailBadge();
  mailEvents.changed.tell();
  mailEvents.marked.tell();
}
