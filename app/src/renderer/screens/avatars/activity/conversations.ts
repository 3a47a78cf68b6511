// Shows the list of an avatar's conversations, or one conversation: what was said in it, or what the avatar did.
import { h, repaint, searchInput } from '../../host/index.ts';
import { note } from '../../kits/making/index.ts';
import type { Library } from '../library.ts';
import { t } from '../words.ts';
import { conversationList } from './conversation-list.ts';
import { oneConversation } from './one-conversation.ts';
import type { Conversation, ConversationMode } from './transcript.ts';

export function conversationsPanel(
  library: Library,
  avatarId: string,
  initialMode: ConversationMode = 'transcript',
): HTMLElement {
  if (!avatarId) return note(t('a:interactionCopy.conversationsSaveFirst'));
  const panel = h('.ns-stack', { tabIndex: -1 });
  let mode = initialMode;
  const search = searchInput(t('a:operationsCopy.transcriptSearch'));
  let opened: ReturnType<typeof oneConversation> | undefined;
  const list = conversationList(library, avatarId, { mode: () => mode, open });

  function open(row: Conversation) {
    opened = oneConversation(library, avatarId, row, {
      search,
      mode: () => mode,
      choose(next) {
        mode = next;
        paint();
      },
      back() {
        opened = undefined;
        paint();
      },
    });
    paint();
  }

  function paint() {
    const intro = mode === 'actions' ? 'actionLogIntro' : 'conversationsIntro';
    const shown = opened ?? list;
    shown.paint();
    repaint(panel, () => [h('p.ns-faint', t(`a:interactionCopy.${intro}`)), shown.node], panel);
  }

  paint();
  return panel;
}
