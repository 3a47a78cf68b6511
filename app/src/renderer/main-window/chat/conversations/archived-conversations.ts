// The archived conversations of the whole business, and restoring them.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import type { ArchivedConversation } from '../../../../shared/records/chat.ts';
import { failedNote, loadingNote } from '../../../controls/load-notes.ts';
import { $, el } from '../../../shared/element.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { localize } from '../../../words/bound-texts.ts';
import { joined } from '../../../words/figures.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t } from '../../../words/lookup.ts';
import { relTime } from '../../../words/relative-time.ts';
import { openPanel } from '../../ground/layout/index.ts';
import { place } from '../../ground/place/index.ts';
import { archiveRow } from './archive-row.ts';
import { refreshConversationPanel } from './conversation-panel.ts';

export async function openConversationArchive() {
  const own = qv2OfOpenBusiness();
  const status = el('p', 'muted archive-note');
  status.role = 'status';
  const list = el('div', 'conv-archive');
  list.append(loadingNote('arch_title'));
  openPanel('arch_title').append(status, list);
  try {
    const { conversations } = await own.archivedConversations();
    const rows = (Array.isArray(conversations) ? conversations : []).map((conv) =>
      restorable(own, conv, takeOut),
    );
    list.replaceChildren(...(rows.length ? rows : [emptyNote()]));
  } catch (failure) {
    list.replaceChildren(failedNote(failure, openConversationArchive, 'arch_failed'));
  }

  function takeOut(row: HTMLElement) {
    const neighbour = row.nextElementSibling ?? row.previousElementSibling;
    if (row.contains(document.activeElement))
      (neighbour?.querySelector('button') ?? $('workspace-title')).focus();
    row.remove();
    localize(status, () => t('arch_restored'));
    if (!neighbour) list.append(emptyNote());
  }
}

const emptyNote = () => el('p', 'empty', () => t('arch_empty'));

function restorable(own: BusinessCalls, conv: ArchivedConversation, takeOut: (row: HTMLElement) => void) {
  const { row, control } = archiveRow({
    title: () => conv.title?.trim() || t('no_title'),
    // isolated, as a name in another writing direction would move the digits of the time
    sub: () => joined(conv.agent_name ? inOwnDirection(conv.agent_name) : '', relTime(conv.archived_at)),
    restoreLabel: () => t('restore'),
    async restore() {
      await own.updateConversation(conv.agent_id, conv.id, { archived: false });
      takeOut(row);
      if (conv.agent_id === place.agentId) void refreshConversationPanel();
    },
  });
  control.dataset.restoreConversation = conv.id;
  return row;
}
