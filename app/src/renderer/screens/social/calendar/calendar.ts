// The calendar, in the owner's time zone: posts by day and network are planned, moved and followed here.
import { MINUTE_MS } from '../../../../shared/durations.ts';
import './calendar.css';
import { loadingNote } from '../../../controls/load-notes.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { dayKey, partsInZone } from '../../../../shared/zoned-time.ts';
import { storeChoice, storedChoice } from '../../../shared/stored-choices.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, h, type ScreenContext } from '../../host/index.ts';
import type { Hub, HubView } from '../hub.ts';
import { isOpen, type Suggestion } from '../post-records.ts';
import { noonOf } from '../rules/calendar-days.ts';
import { t } from '../words.ts';
import { calendarBar } from './bar.ts';
import { calendarGrid, type Drawn, type Grid } from './grid.ts';
import { calendarKeys } from './keys.ts';
import { hintOf, newTime, timeHere, timeLabel, titleOf, type Carried, type Target } from './moving.ts';
import { movedPosts } from './moved-posts.ts';
import { makePannable } from './panning.ts';
import { postsLoad } from './posts-load.ts';
import { ahead } from './times.ts';
import { tray } from './tray.ts';
import {
  daysOf,
  rowsOf,
  shifted,
  stepped,
  viewNamed,
  VIEWS,
  type CalendarViewName,
  type ShownDay,
  type Window,
} from './window.ts';

const VIEW_KEY = 'qve2_content_gantt_view';
const FIRST_HOUR = 7;
const REST_MS = 100;
/** With more posts than this, drawing other dates and views in advance costs more than it saves. */
const MOST_PREPARED = 1000;

export function calendarView(ctx: ScreenContext, hub: Hub): HubView {
  const node = h('.gantt');
  let calendar: ReturnType<typeof openCalendar> | undefined;

  /** Days depend on the time zone, so the calendar waits until the zone is read or can't be read. */
  function update() {
    if (calendar) return calendar.update();
    if (!hub.isZoneKnown()) return void (node.hasChildNodes() || node.append(loadingNote()));
    calendar = openCalendar(ctx, hub);
    fill(node, calendar.nodes);
    calendar.update();
  }

  update();
  return { node, update, refresh: () => calendar?.load() };
}

function openCalendar(ctx: ScreenContext, hub: Hub) {
  const weekStart = ctx.lang === 'he' ? 0 : 1;
  let window: Window = { view: viewNamed(storedChoice(VIEW_KEY)), anchor: Date.now(), isFree: false };
  let days: ShownDay[] = [];
  let rows: string[] = [];
  let carried: Carried | undefined;
  let takenFrom: Window | undefined;
  let state = 0;
  /** Why the owner's last change was refused, such as the move of a post. The next load clears the text. */
  let refusal = { text: '', at: 0 };
  /** The post that gets the focus once it is drawn, unless the owner has focused something else by then. */
  let wantedFocus = '';
  /** Whether that post is also scrolled into view: a move by keyboard, unlike one by mouse, may end out of sight. */
  let isScrolledTo = false;

  const posts = postsLoad(ctx, hub, () => {
    if (posts.state.begunAt > refusal.at) refusal.text = '';
    changed();
  });
  const moves = movedPosts(ctx, hub, posts, { changed, sayTrouble });
  const box = h('.gantt-box');
  for (const event of ['keydown', 'pointerdown'])
    box.addEventListener(event, () => void (wantedFocus = ''), { capture: true });
  const line = h('.gantt-trouble');
  const whenTroubled = whenDifferent();
  const whenOtherState = whenDifferent();

  const bar = calendarBar(hub, {
    step: (by) => go(stepped(window, by, hub.zone())),
    today: () => go({ ...window, isFree: false, anchor: Date.now() }),
    pick: (view) => pick(view, window.anchor),
    sayTrouble,
  });
  const grid = calendarGrid(hub, {
    isMoving: (id) => moves.isMoving(id),
    drag: { begin: (slot, from) => beginDrag({ slot }, from), end: giveUpDrag },
    openDay: (day) => pick('day', noonOf(day, hub.zone())),
    plan,
    offers(target) {
      const at = carried && timeHere(carried, target, posts.state.suggestions, hub.zone());
      return at === undefined ? undefined : timeLabel(at, target, hub.zone());
    },
    drop(target) {
      const dropped = carried;
      endDrag();
      isScrolledTo = false;
      if (dropped) place(dropped, target);
    },
  });
  const cards = tray(hub, {
    begin: (item, from) => beginDrag({ item }, from),
    end: giveUpDrag,
    lift: (item) => keys.lift({ item }),
  });
  const keys = calendarKeys(hub, box, grid.node, {
    view: () => window.view,
    days: () => days,
    rows: () => rows,
    shiftBy,
    cellOf: grid.cellOf,
    timeHere: (what, target) => timeHere(what, target, posts.state.suggestions, hub.zone()),
    carriedBy(chip) {
      const id = (chip as HTMLElement | null)?.dataset.slot;
      const slot = moves.shown().find((one) => one.id === id);
      return slot && isOpen(slot) && !moves.isMoving(slot.id) ? { slot } : undefined;
    },
    place(what, target) {
      isScrolledTo = true;
      place(what, target);
    },
    remember() {
      const before = window;
      return () => go(before);
    },
    focusOn({ slot, item }) {
      if (item) return cards.focus(item.id);
      wantedFocus = slot.id;
      isScrolledTo = true;
      paint();
    },
  });
  makePannable(box, grid.node, {
    view: () => window.view,
    isCarrying: () => !!carried,
    shiftBy,
    later: ctx.later,
  });
  box.append(...grid.nodes);
  const prepare = preparing(ctx, grid, () => !!carried);
  const scrollToStart = startOf(box, grid.node);

  function beginDrag(what: Carried, from: HTMLElement) {
    carried = what;
    takenFrom = window;
    // keeps its height during the drag: if a shorter month is shown meanwhile, the pointer must still be over the box
    box.style.minBlockSize = `${box.offsetHeight}px`;
    box.classList.add('carrying');
    from.classList.add('dragging');
  }
  /** Ends a drag without a drop. If the calendar now shows other dates, a toast says that the post stays. */
  function giveUpDrag() {
    if (carried && window !== takenFrom) ctx.toast(t('gantt.putBack', { n: titleOf(carried) }));
    endDrag();
  }
  function endDrag() {
    if (!carried) return;
    carried = undefined;
    box.classList.remove('carrying');
    box.style.minBlockSize = '';
    paint();
  }

  function go(next: Window) {
    window = next;
    paint();
  }
  function shiftBy(steps: number) {
    go(shifted(window, steps, hub.zone(), weekStart));
  }
  function pick(view: CalendarViewName, anchor: number) {
    storeChoice(VIEW_KEY, view);
    go({ ...window, view, anchor });
  }

  function plan(target: Target, suggestion?: Suggestion) {
    const { at, hint } = suggestion
      ? { at: ahead(suggestion.at), hint: hintOf(suggestion) }
      : newTime(target, posts.state.suggestions, hub.zone());
    hub.openSheet('schedule', { platform: target.platform, at, hint });
  }

  /** Ends a move by mouse or keyboard in the cell `target`: moves a post there, or plans one from the moved content. */
  function place(what: Carried, target: Target) {
    const zone = hub.zone();
    const at = timeHere(what, target, posts.state.suggestions, zone);
    if (what.item) {
      if (at === undefined) return keys.settle();
      const platform = target.platform || what.item.platforms[0] || '';
      const { hint } = newTime(target, posts.state.suggestions, zone);
      return void hub.openSheet('schedule', { item: what.item.id, platform, at, hint });
    }
    wantedFocus = what.slot.id;
    if (at === undefined) return paint(); // the post is in this place already
    void moves.move(what.slot, at, target);
  }

  function sayTrouble(text: string) {
    refusal = { text, at: performance.now() };
    changed();
  }

  function changed() {
    state++;
    paint();
  }

  function paint() {
    if (ctx.signal.aborted) return;
    const zone = hub.zone();
    const { platform } = hub.filter;
    days = daysOf(window, zone, weekStart);
    const isHeld = !!carried || keys.isLifting();
    if (!isHeld || !rows.length) {
      const named = [
        ...hub.accounts().map((one) => one.platform),
        ...hub.activeItems().flatMap(({ platforms }) => platforms),
        ...posts.state.slots.map((slot) => slot.platform),
      ];
      rows = rowsOf(platform, named);
    }
    const slots = moves.shown().filter((slot) => !platform || slot.platform === platform);
    const { suggestions } = posts.state;
    const today = dayKey(partsInZone(Date.now(), zone));
    bar.show(window.view, days);
    if (window.view === 'day') delete box.dataset.tip;
    else box.dataset.tip = t('gantt.dragHint');
    const { activeElement } = document;
    const hadFocus = activeElement !== box && box.contains(activeElement);
    const drawn = { view: window.view, days, rows, slots, suggestions, network: platform, today, state };
    grid.draw(drawn);
    const inWindow = (other: Window) => ({
      ...drawn,
      view: other.view,
      days: daysOf(other, zone, weekStart),
    });
    const next = () => [
      // the day view and the month view draw other dates fast enough without preparation
      ...(window.view === 'week' || window.view === 'twoweeks'
        ? ([1, -1] as const).map((by) => inWindow(stepped(window, by, zone)))
        : []),
      ...VIEWS.filter((view) => view !== window.view).map((view) => inWindow({ ...window, view })),
    ];
    prepare(slots.length > MOST_PREPARED ? () => [] : next);
    whenOtherState(state, () => cards.show(hub.activeItems()));
    keys.settle();
    keepFocus(activeElement as HTMLElement | null, hadFocus);
    const trouble = refusal.text || posts.state.trouble;
    whenTroubled(trouble, () =>
      fill(
        line,
        trouble && h('p.failure', { role: 'alert' }, trouble),
        trouble && trouble === posts.state.trouble && busyButton('ghost', t('request_retry'), posts.load),
      ),
    );
    scrollToStart(window.view, days[0]!.key, isHeld);
    posts.want({ days, rows, withSuggestions: window.view !== 'month' });
  }

  ctx.every(MINUTE_MS, paint); // a new day may have begun

  function keepFocus(before: HTMLElement | null, hadFocus: boolean) {
    const chip = wantedFocus ? grid.chipOf(wantedFocus) : undefined;
    const isElsewhere = document.activeElement !== document.body && !box.contains(document.activeElement);
    if ((chip || isElsewhere) && !moves.isMoving(wantedFocus)) wantedFocus = '';
    if (chip && !isElsewhere) return chip.focus({ preventScroll: !isScrolledTo });
    const shown = grid.node();
    if (!hadFocus || keys.isLifting() || shown.contains(document.activeElement)) return;
    const successor = shown.contains(before) ? before : shown.querySelector<HTMLElement>('[tabindex="0"]');
    successor?.focus({ preventScroll: true });
  }

  const body = h(
    '.gantt-body',
    h('.gantt-main', box, h('p.ns-faint.gantt-help', t('gantt.help'))),
    cards.node,
  );
  return {
    nodes: [bar.node, bar.notes, line, body, keys.node],
    update: changed,
    load: posts.load,
  };
}

/** Draws the next and previous dates and the other views in advance, once the owner has paused. */
function preparing(ctx: ScreenContext, grid: Grid, isCarrying: () => boolean) {
  let stop = () => {};
  return (next: () => Drawn[]) => {
    stop();
    stop = ctx.later(REST_MS, () => {
      const left = next();
      const work = (idle: IdleDeadline) => {
        if (ctx.signal.aborted || isCarrying()) return;
        const hasTime = () => idle.timeRemaining() > 3;
        while (left.length && hasTime()) if (grid.prepare(left[0]!, hasTime)) left.shift();
        if (left.length) wait();
      };
      const wait = () => {
        const asked = requestIdleCallback(work);
        stop = () => cancelIdleCallback(asked);
      };
      wait();
    });
  };
}

/** Scrolls a single day to its morning, and any other view to its start. */
function startOf(box: HTMLElement, grid: Grid['node']) {
  let shown = { view: '', day: '' };
  let isScrolled = false;
  box.addEventListener('scroll', () => void (isScrolled = box.scrollLeft !== 0), { passive: true });

  return (view: CalendarViewName, day: string, isHeld: boolean) => {
    const isOtherView = view !== shown.view;
    if (!isOtherView && day === shown.day) return;
    shown = { view, day };
    // only scroll back a calendar that was scrolled: otherwise the browser would lay out all of it for nothing
    if (view !== 'day') return void (isOtherView && isScrolled && box.scrollTo({ left: 0 }));
    const columns = grid().querySelectorAll<HTMLElement>('.gantt-column');
    if (!columns[FIRST_HOUR] || isHeld) return;
    // correct for both text directions: from right to left, both this distance and scroll positions are negative
    const left = () => columns[FIRST_HOUR]!.offsetLeft - columns[0]!.offsetLeft;
    requestAnimationFrame(() => box.scrollTo({ left: left() }));
  };
}
