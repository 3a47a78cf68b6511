// Changes an agent's parent: the owner draws a line from its card to the card of the new parent.
import { h } from '../../shared/h.ts';
import { isComposing } from '../../shared/keys.ts';
import { ownerWaits } from '../../shared/owner-waits.ts';
import { shape } from '../../shared/svg-shape.ts';
import { isLayerOpen, joinLayers, leaveLayers } from '../chrome/layers.ts';
import { currentView, shownView } from '../chrome/views.ts';
import { sayName } from '../live-model/agent-words.ts';
import { S } from '../live-model/store.ts';
import { DEMO, FIXTURE } from '../page/environment.ts';
import { failureBehind } from '../page/platform-access.ts';
import { Live } from '../page/routes.ts';
import { toast } from '../page/toasts.ts';
import { cardMarks } from '../team-view/cards.ts';
import { scrollAtEdges } from '../team-view/scroll-at-edges.ts';
import { flashWall } from '../team-view/flash.ts';
import { cardsMoved } from '../team-view/team-view.ts';
import { TW, wall } from '../team-view/wall-state.ts';
import { t } from '../words/words.ts';
import { agsReload } from '../writing/conversation.ts';
import { agentsBelow } from './agents-below.ts';

interface Point {
  x: number;
  y: number;
}

/** The card under the pointer. The owner's card has an empty id. */
interface Target {
  id: string;
  el: HTMLElement;
  allowed: boolean;
  centre: Point;
}

/** The press that ends linking is followed by a click or a context menu within this time, in milliseconds. */
const LATE_CLICK_MS = 400;

/** The line that the owner is drawing, from the card of the agent `id`. */
const LK = {
  on: false,
  id: '',
  below: new Set<string>(),
  over: undefined as Target | undefined,
  /** True while the owner holds the mouse button down over the cards. */
  pressed: false,
  end: { x: 0, y: 0 } as Point,
  endedAt: 0,
};

const path = shape('path');
const dot = shape('circle', { r: 6 });
const lines = shape('svg', { class: 'lk-lines', 'aria-hidden': 'true' });
const hint = h('.lk-hint', { role: 'status', hidden: true });

const cardOf = (id: string) => {
  const card = TW.cards.get(id)?.el;
  return card?.isConnected ? card : undefined;
};

/** True while the owner links an agent to a new parent, and for a moment after the press that ends linking. */
export const lkJustUsed = () => LK.on || Date.now() - LK.endedAt < LATE_CLICK_MS;

export function lkBuild() {
  lines.append(path, dot);
  document.body.append(lines, hint);
  const { main } = wall();
  const early = { capture: true };
  addEventListener('pointermove', lkMove, early);
  addEventListener('pointerdown', lkDown, early);
  addEventListener('pointerup', lkUp, early);
  addEventListener('pointercancel', () => void (LK.pressed = false), early);
  addEventListener('click', swallowClick, early);
  addEventListener('keydown', dropByKey, early);
  main.addEventListener('scroll', follow, { passive: true });
  cardsMoved.add(follow);
  joinLayers('linking', { isOpen: () => LK.on, close: () => lkStop(true), leave: () => lkStop() });
  cardMarks.push(({ id }) => {
    if (!LK.on) return '';
    if (id === LK.id) return 'lk-from';
    return id === LK.over?.id ? markOf(LK.over) : '';
  });
}

const markOf = ({ allowed }: Target) => (allowed ? 'lk-to' : 'lk-no');

function targetAt(element: Element | null): Target | undefined {
  if (!element || !wall().main.contains(element)) return undefined;
  const el = element.closest<HTMLElement>('.wc, .w-owner');
  const id = el?.dataset.id ?? '';
  if (!el || id === LK.id) return undefined;
  return { id, el, allowed: !LK.below.has(id), centre: centreOf(el) };
}

function centreOf(element: Element): Point {
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: left + width / 2, y: top + height / 2 };
}

export function lkStart(agentId: string, x = 0, y = 0) {
  const agent = S.byId.get(agentId);
  const card = cardOf(agentId);
  if (DEMO || !agent || shownView() !== 'team' || !card) return;
  leaveLayers('command-box', 'linking');
  const { left, top, width } = card.getBoundingClientRect();
  const end = { x: x || left + width / 2, y: y || top - 40 };
  Object.assign(LK, { on: true, id: agentId, below: agentsBelow(agentId), pressed: false, end });
  document.body.classList.add('lk-on');
  card.classList.add('lk-from');
  hint.textContent = t('lk_hint', { name: sayName(agent) });
  hint.hidden = false;
  lkDraw();
}

export function lkStop(giveFocusBack = false) {
  if (!LK.on) return;
  const card = cardOf(LK.id);
  aimAt(undefined);
  card?.classList.remove('lk-from');
  Object.assign(LK, { on: false, id: '', pressed: false });
  document.body.classList.remove('lk-on');
  hint.hidden = true;
  if (giveFocusBack) card?.focus({ preventScroll: true });
}

function stopByHand() {
  LK.endedAt = Date.now();
  lkStop();
}

function aimAt(target: Target | undefined) {
  if (LK.over?.el !== target?.el) {
    LK.over?.el.classList.remove('lk-to', 'lk-no');
    target?.el.classList.add(markOf(target));
  }
  LK.over = target;
}

function lkDraw() {
  if (!LK.on) return;
  const card = cardOf(LK.id);
  if (!card || shownView() !== 'team') return lkStop();
  const from = centreOf(card);
  const to = LK.over?.centre ?? LK.end;
  const middle = (from.y + to.y) / 2;
  const [ax, ay, bx, by, my] = [from.x, from.y, to.x, to.y, middle].map((at) => at.toFixed(1));
  path.setAttribute('d', `M${ax} ${ay}C${ax} ${my} ${bx} ${my} ${bx} ${by}`);
  dot.setAttribute('cx', bx!);
  dot.setAttribute('cy', by!);
  lines.setAttribute('class', `lk-lines ${LK.over ? markOf(LK.over) : ''}`);
}

function follow() {
  if (!LK.on) return;
  if (LK.over) LK.over.centre = centreOf(LK.over.el);
  lkDraw();
}

function lkMove(event: PointerEvent) {
  const { clientX: x, clientY: y } = event;
  if (!LK.on) return;
  LK.end = { x, y };
  aimAt(targetAt(document.elementFromPoint(x, y)));
  if (LK.pressed) scrollAtEdges(event);
  lkDraw();
}

function lkDown(event: PointerEvent) {
  if (!LK.on) return;
  if (event.button || !wall().main.contains(event.target as Node)) return stopByHand();
  LK.pressed = true;
  event.preventDefault();
  event.stopImmediatePropagation();
}

function lkUp(event: PointerEvent) {
  if (!LK.on || !LK.pressed) return;
  LK.pressed = false;
  event.preventDefault();
  event.stopImmediatePropagation();
  const under = document.elementFromPoint(event.clientX, event.clientY);
  const target = targetAt(under);
  if (target) lkDrop(target);
  else if (!under || !cardOf(LK.id)?.contains(under)) stopByHand(); // unless released on the card that is being linked
}

/** Keeps the click that ends linking from opening the agent under the pointer. Doesn't stop clicks made by scripts. */
function swallowClick(event: MouseEvent) {
  if (!event.isTrusted || !lkJustUsed() || !wall().main.contains(event.target as Node)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
}

function dropByKey(event: KeyboardEvent) {
  if (!LK.on || isComposing(event) || (event.key !== 'Enter' && event.key !== ' ')) return;
  const element = event.target as HTMLElement;
  if (!element.matches('.wc')) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  const target = targetAt(element);
  if (target) lkDrop(target);
}

function lkDrop({ id: bossId, allowed }: Target) {
  if (!allowed) return toast(t('lk_cycle'));
  const { id } = LK;
  stopByHand();
  const agent = S.byId.get(id);
  const boss = S.byId.get(bossId);
  if (!agent || (bossId && !boss)) return;
  if ((S.parentOf.get(id) ?? '') !== bossId) return void lkSave(id, bossId);
  if (boss) toast(t('lk_same', { boss: sayName(boss), name: sayName(agent) }));
}

/** Saves an agent's new parent; an empty `parentId` means the owner. */
export async function lkSave(agentId: string, parentId: string) {
  const agent = S.byId.get(agentId);
  if (!agent) return;
  if (FIXTURE) return toast(t('demoNote'));
  const hasWaited = ownerWaits({ inWindow: true });
  try {
    await Live.setParent(agentId, parentId);
  } catch (failure) {
    const words = failureBehind(failure, (detail) => t('lk_fail', { detail }));
    if (words) toast(words);
    return;
  }
  const name = sayName(agent);
  const boss = S.byId.get(parentId);
  toast(boss ? t('lk_done', { name, boss: sayName(boss) }) : t('lk_freed', { name }));
  await agsReload();
  const isBusyElsewhere = isLayerOpen('menu') || LK.on;
  if (shownView() === 'team' && S.byId.has(agentId) && !isBusyElsewhere) {
    if (hasWaited()) currentView()?.reveal(agentId);
    flashWall(agentId);
    // focuses the card again, because a card loses the focus when it moves
    if (document.activeElement === document.body) currentView()?.focusCard(agentId);
  }
}
