// The mailbox in three panes: folders and mailboxes, the list, and the email that is read or written. The panes are
// built once at each opening; changes update them in place.
import './mailbox.css';
import type { MailboxListing, MailFolder, MailMessage } from '../../../../shared/records/panel.ts';
import { panelRead } from '../../../controls/panel-read.ts';
import { toast } from '../../../controls/toast.ts';
import { fill, h } from '../../../shared/h.ts';
import { onEnter } from '../../../shared/keys.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { openPanel, refreshWith, untilPanelLeaves } from '../../ground/layout/index.ts';
import { paintMailBadge, refreshMailBadge } from './mail-badge.ts';
import { FLASH_MS, mailComposer } from './mail-composer.ts';
import { mailDetail, nothingOpen } from './mail-detail.ts';
import { mailList } from './mail-list.ts';
import type { Reading } from './mail-parts.ts';
import { MAIL_FOLDERS_UI, mailRail } from './mail-rail.ts';
import {
  changeMail,
  hasDraft,
  mailChoice,
  mailEvents,
  mailState,
  noteSenders,
  openMail,
} from './mail-state.ts';
import { t } from './words.ts';

export { words } from './words.ts';

/** The most emails that the platform lists, newest first. */
const MOST_LISTED = 100;

export function openMailbox() {
  const own = qv2OfOpenBusiness();
  const body = openPanel('mailbox_title');
  if (!hasDraft()) Object.assign(mailState(), { openId: '', compose: null });

  const rail = mailRail(reloadList);
  const list = mailList();
  /** Shown below a full list. It doesn't say that there are more: the platform gives no total. */
  const fullNote = h('p.panel-hint.mail-end', () => t('list_recent_only'));
  const listing = panelRead({
    name: 'mailbox_title',
    content: [list.nodes, fullNote],
    load: () => own.listMailbox(mailState().agent, { ...mailChoice }),
    paint: keepListing,
  });
  const title = h('h2');
  const column = h('.mail-column', h('.mail-column-head', title, searchField(reloadList)), listing.node);
  const pane = h('.mail-reading', { tabIndex: -1 });
  let shown: { of: unknown; reading: Reading } | undefined;
  let flashEnd: number | undefined;

  function reloadList() {
    changeMail({ openId: '' });
    listing.node.scrollTop = 0;
    void listing.readAnew();
  }

  function paint() {
    const hadFocus = body.contains(document.activeElement);
    const wasOpen = shown?.of;
    rail.paint();
    list.paint();
    fullNote.hidden = mailState().messages.length < MOST_LISTED;
    localize(title, () => t(MAIL_FOLDERS_UI[mailChoice.folder].word));
    paintMailReading();
    // moves the focus if the focused element was removed, or is in a pane that a narrow panel has just hidden
    const focused = document.activeElement;
    if (!hadFocus || (body.contains(focused) && focused?.checkVisibility())) return;
    if (shown?.of) pane.focus();
    else list.focus(String(wasOpen));
  }

  function paintMailReading() {
    const { compose } = mailState();
    const mail = openMail();
    const of = compose ?? mail?.id;
    if (!shown || shown.of !== of) {
      shown = { of, reading: compose ? mailComposer(compose) : mail ? mailDetail(mail) : nothingOpen() };
      fill(pane, shown.reading.node).classList.toggle('holds', !!of);
      shown.reading.focus?.();
    }
    shown.reading.update();
  }

  function confirmSent() {
    paint();
    if (!pane.checkVisibility()) toast(t('mail_sent_ok'), 'ok');
    clearTimeout(flashEnd);
    flashEnd = window.setTimeout(paint, FLASH_MS);
    // in "Unread", reading the list again would remove the email that was just answered
    if (mailChoice.folder !== 'unread') void listing.read();
  }

  fill(body, h('.mail-panes', rail.node, column, pane)).classList.add('mail-layout');
  refreshWith(listing.read);
  untilPanelLeaves(
    mailEvents.changed.add(paint),
    mailEvents.stale.add(() => void listing.read()),
    mailEvents.sent.add(confirmSent),
    mailEvents.marked.add(listing.outdate),
    () => clearTimeout(flashEnd),
  );
  paint();
  return listing.read();
}

function keepListing({ messages = [], counts = {}, agent_counts }: MailboxListing) {
  const { agent, agentCounts } = mailState();
  // the badge counts all mailboxes, so its count is read separately if this list is for one agent
  if (agent) void refreshMailBadge();
  else paintMailBadge(counts);
  noteSenders(messages);
  const open = openMail();
  changeMail({ messages, counts, agentCounts: agent_counts ?? agentCounts, kept: open });
  if (open && !mayHave(messages, open)) void closeIfGone(open);
}

/** Whether the email is in the list, or may be one of the older emails that a full list leaves out. */
function mayHave(messages: MailMessage[], { id, occurred_at }: MailMessage) {
  const isOlder = serverMs(occurred_at) <= serverMs(messages.at(-1)?.occurred_at);
  return messages.some((mail) => mail.id === id) || (messages.length >= MOST_LISTED && isOlder);
}

/** Closes an email that is in no folder any more. While the platform can't be asked, the email stays open. */
async function closeIfGone(mail: MailMessage) {
  const own = qv2OfOpenBusiness();
  const state = mailState();
  const inFolder = (folder: MailFolder) => own.listMailbox(mail.agent_id ?? '', { folder, search: '' });
  const lists = await Promise.all([inFolder('all'), inFolder('archived')]).catch(() => undefined);
  const isGone = lists?.every(({ messages = [] }) => !mayHave(messages, mail));
  if (isGone && state === mailState() && state.openId === mail.id) changeMail({ openId: '' });
}

function searchField(listAnew: () => void) {
  const name = () => t('mail_search');
  const field = h('input', { type: 'search', value: mailChoice.search, placeholder: name, ariaLabel: name });
  function search() {
    mailChoice.search = field.value.trim();
    listAnew();
  }
  field.onkeydown = onEnter(search);
  field.oninput = () => void (!field.value && mailChoice.search && search());
  return field;
}
