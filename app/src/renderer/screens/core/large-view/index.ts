// The large view, which covers the agents and the board. It shows one agent's work, one result, everything that was
// made, or a business system (its page, posts and phone agent).
import { prefersStillness } from '../../../shared/prefers-stillness.ts';
import { errorText, h } from '../../host/index.ts';
import type { CoreNews, Wanted } from '../news.ts';
import type { Calls, Manager } from '../routes.ts';
import type { MapParts } from '../system-map/map.ts';
import { t } from '../words.ts';
import { latestWork } from './agents-latest-work.ts';
import { newPlaces, type Filling, type Frame } from './frame.ts';
import { galleryView } from './gallery-view.ts';
import { openGallery } from './gallery.ts';
import { neighbourCard, cardOf, largeViewOf, targetOf, type LargeView } from './open-view.ts';
import { systemView } from './system-view.ts';
import { GROW_MS, workView, type WorkParts } from './work-view.ts';

const READ_MS = 2500;

interface Parts extends WorkParts, MapParts {
  /** The element that the large view covers. */
  stage: HTMLElement;
  calls: Calls;
  manager(): Manager | undefined;
  conversation(): string;
}

export function openLargeView(parts: Parts, { changed }: CoreNews) {
  const { ctx, stage, calls, mission, team, systems } = parts;
  const { previewPane } = ctx.window;
  const latest = latestWork(calls, mission);
  const gallery = openGallery(parts, changed.tell);
  const work = { cards: mission.cards, latestOf: latest.of, memberOf: team.of };
  let largeView: LargeView | undefined;
  let shown: (Filling & { frame: Frame }) | undefined;
  let isReading = false;
  /** The element that gets the focus back when the view closes. */
  let opener: HTMLElement | null = null;
  const node = h('section.core-large-view', { hidden: true, ariaLabel: t('details') });

  function open(next: LargeView, from?: HTMLElement) {
    const focused = document.activeElement as HTMLElement | null;
    const [isInside, isInStrip] = [node.contains(focused), shown?.frame.strip.contains(focused)];
    if (!largeView) opener = focused;
    previewPane.detach();
    shown?.end?.();
    largeView = next;
    const { head, asks, picks, view, strip } = newPlaces();
    const frame = { head, asks, picks, view, strip, backWord, close, open, repaint: paint };
    shown = { ...fillingOf(next, frame), frame };
    node.replaceChildren(head, asks, picks, view, strip);
    node.hidden = false;
    paint();
    if (from) grow(view, from);
    void read();
    // take the focus only from this view or from what it covers (`stage`), never from an owner who is writing
    const current = isInStrip && strip.querySelector<HTMLElement>('[aria-current]');
    if (isInside || stage.contains(focused)) (current || head.querySelector('button'))?.focus();
    changed.tell();
  }

  function fillingOf(own: LargeView, frame: Frame): Filling {
    if (own.of === 'gallery') return galleryView(parts, gallery, own, frame);
    if (own.of === 'system') return systemView(parts, own, frame);
    return workView(parts, own, () => cardOf(own, work), frame);
  }

  function paint() {
    if (!largeView) return;
    if (largeView.of === 'card' && !cardOf(largeView, work)) return leave();
    shown?.paint();
    team.mark(largeView.of === 'agent' ? largeView.member.id : '');
  }

  function close() {
    if (!largeView) return;
    previewPane.detach();
    const { back } = largeView;
    if (back) return open(back);
    shown?.end?.();
    largeView = shown = undefined;
    const hadFocus = node.contains(document.activeElement);
    node.hidden = true;
    node.replaceChildren();
    team.mark('');
    changed.tell();
    if (hadFocus) opener?.focus();
  }

  /** Closes the view without returning to an earlier one. */
  function leave() {
    if (largeView) largeView.back = undefined;
    close();
  }

  const backWord = () =>
    t(largeView?.back?.of === 'gallery' ? 'gallery' : mission.cards().length ? 'backTeam' : 'title');

  /** Reads what doesn't come with the board: the work of an agent without a card, and the record of a system. */
  async function read() {
    const own = largeView;
    if (own?.of === 'system') return systems.load(own.id);
    if (own?.of === 'product' && own.product.system) return systems.load(own.product.system.id);
    if (own?.of !== 'agent' || isReading) return;
    isReading = true;
    try {
      await latest.read(own.member);
      own.failure = undefined;
    } catch (failure) {
      own.failure = errorText(failure);
    }
    isReading = false;
    own.isLoading = false;
    if (own === largeView) paint();
  }

  ctx.every(READ_MS, read, { whileHidden: true });

  return {
    node,
    paint,
    close,
    leave,
    isOpen: () => largeView !== undefined,
    shows: (what: LargeView['of']) => largeView?.of === what,
    show(wanted: Wanted) {
      const next = largeViewOf(wanted, largeView, work);
      if (next) open(next, 'from' in wanted ? wanted.from : undefined);
    },
    toggleGallery(from: HTMLElement) {
      if (largeView?.of === 'gallery') return close();
      parts.pages.forgetBlank();
      open({ of: 'gallery' }, from);
      void gallery.gather();
    },
    toggleSystem(from: HTMLElement) {
      if (largeView?.of === 'system') return close();
      const id = systems.current() || systems.list()[0]?.id;
      if (id) open({ of: 'system', id }, from);
    },
    made: () => gallery.all().length,
    target: () => targetOf(largeView, work),
    /** From now on, what the owner writes goes to the agent manager again, not to the agent in the large view. */
    talkToManager() {
      if (largeView) largeView.isToManager = true;
      changed.tell();
    },
    /** Opens the card before or after the open one. Returns false if no card is open. */
    step(by: 1 | -1): boolean {
      if (largeView?.of !== 'card') return false;
      const next = neighbourCard(largeView, by, work);
      if (next) open({ of: 'card', card: next.id });
      return true;
    },
  };
}

/** Lets the view grow out of the element that was pressed. */
function grow(view: HTMLElement, from: HTMLElement) {
  const [start, end] = [from.getBoundingClientRect(), view.getBoundingClientRect()];
  if (!start.width || !end.width || prefersStillness()) return;
  const x = start.x + start.width / 2 - end.x - end.width / 2;
  const y = start.y + start.height / 2 - end.y - end.height / 2;
  const scale = `scale(${start.width / end.width}, ${start.height / end.height})`;
  view.animate(
    [
      { transform: `translate(${x}px, ${y}px) ${scale}`, opacity: 0.6 },
      { transform: 'none', opacity: 1 },
    ],
    { duration: GROW_MS, easing: 'cubic-bezier(0.2, 0.9, 0.25, 1)' },
  );
}
