// The earlier chats of a notebook, to read and to continue.
import { plainLine } from '../../../../shared/plain-line.ts';
import { joined } from '../../../words/figures.ts';
import { replaceRows } from '../../../shared/replace-rows.ts';
import { fmtDay, h } from '../../host/index.ts';
import type { TabParts, TabView } from '../notebook/tab-view.ts';
import type { Chat } from '../routes/index.ts';
import { t } from '../words.ts';

export function historyPanel({ brain, book, talk }: TabParts): TabView {
  const list = h('.brain-source-list');
  const empty = h('p.empty', t('no_history'));

  const open = ({ id }: Chat) =>
    brain.attempt(async () => {
      const isOpen = await talk.openChat(id);
      if (isOpen && list.checkVisibility()) book.showTab('chat'); // the owner may have gone on to another tab
    });

  function chatRow(chat: Chat) {
    const isOpen = chat.id === talk.state.chat;
    const count = t(chat.message_count === 1 ? 'n_messages_one' : 'n_messages', { n: chat.message_count });
    return h(
      'button.list-row',
      {
        type: 'button',
        class: isOpen && 'active',
        ariaCurrent: isOpen ? 'true' : null,
        dataset: { id: chat.id },
        onclick: () => open(chat),
      },
      h(
        '.meta',
        h('span.name', { dir: 'auto' }, chat.title || t('untitled')),
        h('span.sub', { dir: 'auto' }, plainLine(chat.last_message)),
      ),
      h('span.ns-faint', joined(count, fmtDay(chat.at))),
    );
  }

  function show() {
    replaceRows(list, talk.state.chats.map(chatRow), 'id');
    empty.hidden = talk.state.chats.length > 0;
  }

  talk.onChange(show);
  show();
  return { node: h('div', list, empty) };
}
