// The list of folders and mailboxes, with their counts.
import type { MailFolder } from '../../../../shared/records/panel.ts';
import { fill, h } from '../../../shared/h.ts';
import { rowsById } from '../../../shared/rows-by-id.ts';
import { formatNumber } from '../../../words/figures.ts';
import { mailButton, mailGlyph, type Glyph } from './mail-parts.ts';
import { leavingDraft, mailChoice, mailSenders, mailState, startWriting } from './mail-state.ts';
import { t } from './words.ts';

export const MAIL_FOLDERS_UI = {
  inbox: { word: 'mail_inbox', glyph: 'inbox' },
  unread: { word: 'mail_unread', glyph: 'dot' },
  sent: { word: 'mail_sent', glyph: 'send' },
  all: { word: 'mail_all_mail', glyph: 'stack' },
  archived: { word: 'mail_archived', glyph: 'archive' },
} as const satisfies Record<MailFolder, object>;

/** The folders and mailboxes to choose from. `listAnew` is called after every choice. */
export function mailRail(listAnew: () => void) {
  const folders = (Object.keys(MAIL_FOLDERS_UI) as MailFolder[]).map((folder) => {
    const { word, glyph } = MAIL_FOLDERS_UI[folder];
    const choose = () => {
      mailChoice.folder = folder;
      listAnew();
    };
    return {
      folder,
      ...railEntry(
        glyph,
        () => t(word),
        () => leavingDraft(choose),
      ),
    };
  });

  const boxList = h('.mail-boxes', { role: 'group', ariaLabel: () => t('mail_mailboxes') });
  const boxes = rowsById<{ id: string; name: string }>(boxList, ({ id, name }) => {
    const { row, mark } = railEntry(id ? 'agent' : 'stack', id ? name : () => t('mail_all_boxes'), () => {
      mailState().agent = id;
      listAnew();
    });
    const update = () => mark(id === mailState().agent, mailState().agentCounts[id]?.unread, true);
    update();
    return { row, update };
  });

  function paint() {
    const { counts, agent, agentCounts } = mailState();
    // the platform's counts, which `markRead` in `mail-list.ts` lowers itself once an email was saved as read
    const shown: Partial<Record<MailFolder, number>> = { ...counts, inbox: counts.unread };
    for (const { folder, mark } of folders)
      mark(
        folder === mailChoice.folder,
        folder === 'sent' || folder === 'all' ? 0 : shown[folder],
        folder !== 'archived',
      );
    const names = new Map(mailSenders().map(({ id, name }) => [id, name]));
    const known = Object.keys(agentCounts).filter((id) => names.get(id));
    boxes.show([...new Set(['', ...known, agent])].map((id) => ({ id, name: names.get(id) || id })));
  }

  const node = h(
    '.mail-rail',
    mailButton(
      'primary mail-new',
      'pen',
      () => t('mail_new'),
      () => leavingDraft(() => startWriting('new')),
    ),
    h('h2', () => t('mail_folders')),
    h(
      '.mail-folders',
      { role: 'group', ariaLabel: () => t('mail_folders') },
      folders.map(({ row }) => row),
    ),
    h('h2', () => t('mail_mailboxes')),
    boxList,
  );
  return { node, paint };
}

function railEntry(glyph: Glyph, label: string | (() => string), onclick: () => unknown) {
  const count = h('span.mail-count');
  const row = h('button.list-row', { type: 'button', onclick }, mailGlyph(glyph), h('bdi', label), count);
  function mark(isActive: boolean, amount = 0, isUnread = false) {
    row.classList.toggle('active', isActive);
    row.ariaCurrent = isActive ? 'true' : null;
    fill(count, amount > 0 && formatNumber(amount)).classList.toggle('unread', isUnread);
  }
  return { row, mark };
}
