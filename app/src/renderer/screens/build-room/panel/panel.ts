// The panel beside the conversation: all work, all results, and a tab for each result that was opened.
import { secondClick } from '../../../controls/second-click.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { fill, h } from '../../host/index.ts';
import { button } from '../../kits/making/index.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { Result } from '../model/result.ts';
import { shownCards, wantsAttention } from '../model/work-cards.ts';
import { say } from '../parts.ts';
import type { Room } from '../room.ts';
import { openOutside, type RoomActions } from '../room-actions.ts';
import { t } from '../words.ts';
import { activityView } from './activity.ts';
import { desk } from './desk.ts';
import type { DeskFilter } from './desk-entries.ts';
import { resultView, type ResultView } from './result-view.ts';

interface Tab {
  /** "activity", "results" or the address of a result. */
  id: string;
  label: string;
  count?: number;
  isUrgent?: boolean;
  result?: Result;
}

const ARMED_MS = 4000;

interface Around {
  actions: RoomActions;
  filter: DeskFilter;
  /** The conversation's results, without those that are only open in tabs. */
  results(): Result[];
  onToggle(): void;
}

export type WorkPanel = ReturnType<typeof workPanel>;

export function workPanel(
  room: Room,
  conversation: Conversation,
  { actions, filter, results, onToggle }: Around,
) {
  const { ctx } = room;
  const { state } = conversation;
  let isOpen = false;
  let view = 'activity';
  let opened: Result[] = [];
  /** The view of the selected result, kept while the result's tab is selected. */
  let inFront: (ResultView & { id: string }) | undefined;

  const list = h('ul.wr-tabs', { ariaLabel: t('cr_wr_canvas') });
  const tabs = rowsById<Tab>(list, tabRow);
  const outside = button('', () => current() && openOutside(ctx, current()!), {
    icon: 'external',
    title: t('cr_wr_full_screen'),
    small: true,
  });
  const close = button('', () => toggle(false), {
    icon: 'close',
    title: t('close'),
    small: true,
  });
  const body = h('.wr-panel-body');
  const node = h(
    'section.wr-panel',
    { hidden: true, ariaLabel: t('cr_wr_canvas') },
    h('.wr-panel-head', list, outside, close),
    body,
  );

  const activity = activityView(room, conversation, actions);
  const deskView = desk(room, conversation, actions, filter, allResults);

  const current = () => opened.find(({ url }) => url === view);

  /** All results with their latest titles. Results that are open in tabs come first. */
  function allResults() {
    const all = new Map(opened.map((result) => [result.url, result]));
    for (const result of results()) all.set(result.url, result);
    return [...all.values()];
  }

  function tabRow(first: Tab): LiveRow<Tab> {
    const label = h('bdi', { 'data-row-name': '' });
    const count = h('span.ns-badge');
    const choose = h('button.wr-tab', { type: 'button', onclick: () => select(first.id) }, label, count);
    const row = h('li', choose, first.result && closer(first.result));
    function update({ id, label: words, count: number, isUrgent }: Tab) {
      say(label, words);
      choose.dataset.tip = words;
      say(count, number ? String(number) : '');
      count.className = `ns-badge ${isUrgent ? 'warn' : ''}`;
      choose.ariaCurrent = id === view ? 'true' : null;
    }
    update(first);
    return { row, update };
  }

  /** The close button of a tab. For apps and campaign drafts it needs a second click. */
  function closer(result: Result) {
    const made = button('', undefined, { icon: 'close', small: true });
    const cross = [...made.childNodes];
    const name = (word: string) => {
      made.dataset.tip = word;
      made.ariaLabel = `${word}: ${result.title}`;
    };
    name(t('close'));
    const isWork = ['product', 'campaign_draft'].includes(result.kind);
    let disarm = () => {};
    const twice = secondClick(made, (isArmed) => {
      disarm();
      fill(made, ...(isArmed ? [t('cr_wr_close_q')] : cross));
      name(isArmed ? t('cr_wr_close_sure') : t('close'));
      if (isArmed) disarm = ctx.later(ARMED_MS, twice.disarm);
    });
    made.addEventListener('click', (click) => {
      if (!isWork || twice.confirms(click)) closeTab(result);
    });
    return made;
  }

  function closeTab({ url }: Result) {
    opened = opened.filter((one) => one.url !== url);
    if (view === url) view = opened.at(-1)?.url ?? 'results';
    const hasMore = opened.length || results().length || state.cards.length;
    if (!hasMore) return toggle(false);
    paint();
    list.querySelector<HTMLElement>('[aria-current]')?.focus();
  }

  function select(id: string) {
    view = id;
    paint();
  }

  function toggle(wanted = !isOpen) {
    isOpen = wanted;
    node.hidden = !isOpen;
    paint();
    onToggle();
  }

  function paint() {
    if (view !== 'activity' && view !== 'results' && !current()) view = 'activity';
    const cards = shownCards(state.cards);
    const urgent = cards.filter(wantsAttention).length;
    if (isOpen) {
      tabs.show([
        { id: 'activity', label: t('cr_wr_activity'), count: urgent || cards.length, isUrgent: !!urgent },
        { id: 'results', label: t('cr_wr_lib_results'), count: allResults().length },
        ...opened.map((result) => ({ id: result.url, label: result.title || t('cr_wr_results'), result })),
      ]);
      outside.hidden = !current();
    }
    paintBody();
  }

  function paintBody() {
    const result = isOpen ? current() : undefined;
    if (inFront && inFront.id !== result?.url) {
      inFront.leave?.();
      inFront = undefined;
    }
    if (!isOpen) return;
    if (result && !inFront) inFront = { id: result.url, ...resultView(room, conversation, actions, result) };
    inFront?.paint?.();
    if (view === 'activity') activity.paint();
    if (view === 'results') deskView.paint();
    const shown = inFront?.node ?? (view === 'results' ? deskView.node : activity.node);
    if (body.firstChild !== shown) fill(body, shown);
  }

  function add(result: Result) {
    if (!opened.some(({ url }) => url === result.url)) opened = [...opened, result];
  }

  return {
    node,
    paint,
    toggle,
    isOpen: () => isOpen,
    showActivity() {
      view = 'activity';
      toggle(true);
    },
    /** Adds a tab without selecting it. */
    add(result: Result) {
      add(result);
      paint();
    },
    showResult(result: Result) {
      add(result);
      view = result.url;
      toggle(true);
    },
    shows: (result: Result) => isOpen && view === result.url,
    /** Whether the owner is looking at something that a new result must not replace. */
    isBusy: () => isOpen && (!!current() || (view === 'results' && deskView.isBusy())),
    /** The path of the selected app, page or campaign draft, for messages to the agent. Empty for any other result. */
    product() {
      const result = isOpen ? current() : undefined;
      if (result?.kind === 'campaign_draft') return `/audiences/campaigns?draft=${result.draftId}`;
      return result?.kind === 'product' ? result.editorPath : '';
    },
    leave() {
      inFront?.leave?.();
      deskView.leave();
    },
  };
}
