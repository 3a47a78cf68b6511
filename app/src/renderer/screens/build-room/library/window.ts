// The library window: conversations, messages, saved requests, results, notes and reports.
import { loadingNote } from '../../../controls/load-notes.ts';
import { mayDropTyped, openDialog } from '../../../controls/open-dialog.ts';
import { fill, h, searchInput } from '../../host/index.ts';
import { tabs } from '../../kits/making/index.ts';
import type { Conversation } from '../conversation/conversation.ts';
import { say } from '../parts.ts';
import type { Room } from '../room.ts';
import type { LibraryTab, RoomActions } from '../room-actions.ts';
import { t, type RoomWord } from '../words.ts';
import { conversationsTab } from './conversations-tab.ts';
import { executionTab } from './execution-tab.ts';
import { messagesTab } from './messages-tab.ts';
import { notebookTab } from './notebook-tab.ts';
import { reportTab } from './report-tab.ts';
import { requestsTab } from './requests-tab.ts';
import { resultsTab } from './results-tab.ts';
import type { AroundLibrary, LibraryWindow, TabView } from './tab.ts';

const TABS = {
  conversations: ['conversations', conversationsTab],
  messages: ['cr_wr_lib_messages', messagesTab],
  templates: ['cr_wr_lib_templates', requestsTab],
  results: ['cr_wr_lib_results', resultsTab],
  report: ['cr_wr_lib_report', reportTab],
  notebook: ['cr_wr_nb_title', notebookTab],
  activity: ['cr_wr_ex_title', executionTab],
} satisfies Record<LibraryTab, [RoomWord, (window: LibraryWindow) => TabView]>;
/** The tabs that show only what is stored on this computer. */
const LOCAL: LibraryTab[] = ['templates', 'notebook'];

export function libraryWindow(
  room: Room,
  conversation: Conversation,
  actions: RoomActions,
  initial: LibraryTab,
  around: AroundLibrary,
) {
  const { ctx, library } = room;
  let guarded: Parameters<LibraryWindow['askBeforeLeaving']>[0] | undefined;
  let shown: LibraryTab | undefined;
  let view: TabView | undefined;

  const search = searchInput(t('cr_wr_search'));
  search.oninput = () => view?.search?.(search.value);
  const body = h('.wr-library-body');
  const status = h('span', { role: 'status' });

  async function mayLeave() {
    if (!guarded?.isBegun()) return true;
    const isSure = await ctx.confirmDo(t('cr_wr_library'), t('cr_wr_lib_discard'), t('cr_wr_continue'));
    if (isSure) guarded.end();
    return isSure;
  }

  const own: LibraryWindow = {
    ...around,
    room,
    conversation,
    actions,
    kept: { ticked: new Set() },
    savesBoxText: initial === 'templates',
    say: (text) => say(status, library.hasFailed ? t('cr_wr_save_failed') : text),
    askBeforeLeaving(copy) {
      guarded?.leave();
      guarded = copy;
    },
    mayLeave,
    async useText(text) {
      if (!(await mayLeave())) return;
      close();
      actions.compose(text);
    },
    close: () => close(),
  };

  async function choose(tab: LibraryTab) {
    if (tab === shown) return;
    if (!(await mayLeave())) return bar.select(shown ?? initial, true);
    show(tab);
  }

  function show(tab: LibraryTab) {
    shown = tab;
    guarded?.leave();
    guarded = undefined;
    search.value = '';
    own.say(library.isSetAside ? t('cr_wr_lib_damaged') : '');
    if (conversation.state.isLoading && !LOCAL.includes(tab)) {
      view = undefined;
      search.hidden = true;
      return fill(body, loadingNote());
    }
    view = TABS[tab][1]({ ...own, savesBoxText: own.savesBoxText });
    own.savesBoxText = false; // only the tab that is opened first may take over the text of the message box
    search.hidden = !view.search;
    view.search?.('');
    fill(body, view.node);
  }

  const bar = tabs<LibraryTab>(
    Object.entries(TABS).map(([key, [word]]) => ({ key: key as LibraryTab, label: t(word) })),
    choose,
    initial,
  );
  show(initial);
  const stop = conversation.onChange(() => shown && !view && show(shown));
  const { node, close, closed } = openDialog({
    title: t('cr_wr_library'),
    class: 'wide wr-library',
    body: h('.ns-stack', bar.node, search, body),
    actions: [h('span.ns-faint.ns-grow', t('cr_wr_lib_local')), status],
    mayClose: async () => (await mayLeave()) && mayDropTyped(node), // also asks about typed values of placeholders
    signal: conversation.signal,
  });
  void closed.then(stop);
}
