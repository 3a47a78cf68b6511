// The frame of the build room: its head, the open conversation, and the work panel beside it.
import { fill, h } from '../host/index.ts';
import { button } from '../kits/making/index.ts';
import { composer } from './chat/composer.ts';
import { discovery } from './chat/discovery.ts';
import { notices } from './chat/notices.ts';
import { transcript } from './chat/transcript.ts';
import { openConversation, type Conversation } from './conversation/conversation.ts';
import { libraryWindow } from './library/window.ts';
import { listResults } from './model/result.ts';
import { shownCards, wantsAttention } from './model/work-cards.ts';
import { newResults } from './panel/new-results.ts';
import { noFilter } from './panel/desk-entries.ts';
import { workPanel, type WorkPanel } from './panel/panel.ts';
import { say } from './parts.ts';
import { unsavedReviews } from './review/unsaved.ts';
import type { Room } from './room.ts';
import type { RoomActions } from './room-actions.ts';
import { t } from './words.ts';

/** Below this width in pixels, the work panel replaces the conversation. */
const ROOM_FOR_BOTH = 760;

interface Open {
  conversation: Conversation;
  panel: WorkPanel;
  talk: ReturnType<typeof transcript>;
  told: ReturnType<typeof notices>;
  news: ReturnType<typeof newResults>;
  leave(): void;
}

export function roomFrame(room: Room): HTMLElement {
  const { ctx, library } = room;
  const filter = noFilter();
  const reviews = unsavedReviews(ctx);
  let open: Open | undefined;
  let frame = 0;

  const actions: RoomActions = {
    compose(text) {
      if (!hasRoom()) open?.panel.toggle(false);
      writing.compose(text);
    },
    showResult(result) {
      open?.told.clearReady();
      open?.panel.showResult(result);
    },
    showActivity: () => open?.panel.showActivity(),
    openLibrary: (tab) => open && libraryWindow(room, open.conversation, actions, tab, around),
    choose,
  };
  const around = {
    boxText: () => writing.text(),
    results: () => resultsOf(open).map(({ result }) => result),
    goTo: (id: string) => {
      if (!hasRoom()) open?.panel.toggle(false);
      open?.talk.goTo(id);
    },
  };

  const title = h('h2.wr-title', { dir: 'auto' });
  const small = { kind: 'plain', small: true } as const;
  const count = h('span.ns-badge.warn');
  const toggle = button([t('cr_wr_canvas'), count], () => open?.panel.toggle(), {
    ...small,
    icon: 'display',
  });
  const head = h(
    'header.wr-head',
    title,
    h(
      '.ns-row.wr-head-acts',
      button(t('conversations'), () => actions.openLibrary('conversations'), { ...small, icon: 'clock' }),
      button(t('new_chat'), () => choose(''), { ...small, icon: 'plus' }),
      button(t('cr_wr_library'), () => actions.openLibrary('messages'), { ...small, icon: 'list' }),
      toggle,
    ),
  );
  const offline = h('p.wr-offline.ck-warn', { role: 'status', hidden: navigator.onLine }, t('cr_wr_offline'));
  for (const change of ['online', 'offline'])
    ctx.listen(window, change, () => void (offline.hidden = navigator.onLine));

  const writing = composer(room, {
    actions,
    product: () => open?.panel.product() ?? '',
    offerUndo: (undo) => open?.told.offerUndo(undo),
    onSend: () => open?.talk.toEnd(),
  });
  const talkPlace = h('.wr-talk-place');
  const panelPlace = h('.wr-panel-place');
  const body = h('.wr-body', h('.wr-chat', talkPlace, writing.node), panelPlace);
  const node = h('.wr', head, offline, body);
  const hasRoom = () => node.clientWidth >= ROOM_FOR_BOTH;

  function show(id: string) {
    open?.leave();
    const conversation = openConversation(room, id, { onGone: () => show('') });
    const told = notices(ctx, actions.showResult);
    const panel = workPanel(room, conversation, {
      actions,
      filter,
      results: () => resultsOf(open).map(({ result }) => result),
      onToggle: paintHead,
    });
    const talk = transcript(room, conversation, actions, {
      discovery: discovery(room, actions),
      product: panel.product,
    });
    const news = newResults({ panel, offer: told.offerResult, hasRoom });
    const stopHearing = conversation.onChange(changed);
    const stopLibrary = library.onChange(changed);
    open = {
      conversation,
      panel,
      talk,
      told,
      news,
      leave() {
        stopHearing();
        stopLibrary();
        conversation.leave();
        panel.leave();
      },
    };
    fill(talkPlace, told.node, talk.node);
    fill(panelPlace, panel.node);
    writing.show(conversation);
    paint();
  }

  /** The latest list of results, reused while the conversation's cards, plan and tasks (`workspace`) are the same. */
  let listed: { cards: unknown; workspace: unknown; results: ReturnType<typeof listResults> } | undefined;
  function resultsOf(of: Open | undefined) {
    if (!of) return [];
    const { cards, workspace } = of.conversation.state;
    if (listed?.cards !== cards || listed.workspace !== workspace) {
      const further = (workspace?.artifacts ?? []).flatMap(
        ({ url, title }) => room.results.at(url, title) ?? [],
      );
      listed = { cards, workspace, results: listResults(shownCards(cards).map(room.results.of), further) };
    }
    return listed.results;
  }

  async function choose(id: string): Promise<boolean> {
    if (id && id === open?.conversation.state.id) return true;
    if (reviews.ids().length) {
      const isSure = await ctx.confirmDo(t('cr_wr_library'), t('cr_wr_unsaved_replace'), t('cr_wr_continue'));
      if (!isSure) return false;
      reviews.ids().forEach(reviews.delete);
    }
    show(id);
    writing.focus();
    return true;
  }

  const changed = () => void (frame ||= requestAnimationFrame(paint));
  ctx.onLeave(() => {
    cancelAnimationFrame(frame);
    open?.leave();
  });

  function paint() {
    frame = 0;
    if (!open) return;
    if (!open.conversation.state.isLoading) open.news.follow(resultsOf(open));
    paintHead();
    open.talk.paint();
    open.panel.paint();
    writing.paint();
  }

  function paintHead() {
    if (!open) return;
    const { id, cards } = open.conversation.state;
    const name = room.history.find((one) => one.id === id)?.title;
    say(title, name || t('new_chat'));
    const urgent = shownCards(cards).filter(wantsAttention).length;
    say(count, urgent ? String(urgent) : '');
    toggle.ariaExpanded = String(open.panel.isOpen());
    node.classList.toggle('with-panel', open.panel.isOpen());
    ctx.setPlace([t('workroom_title'), name].filter(Boolean).join(' · '));
  }

  ctx.every(1000, () => open?.talk.paintTyping());
  show(room.drafts.last());
  return node;
}
