// The cards of the map. They are painted often, so each remembers what it last showed, and redraws only changed parts.
import { fill, h } from '../../shared/h.ts';
import { answerChip, answerOf } from '../card-parts/answer-chip.ts';
import { avatarEl, fewFaces, safeAvatar } from '../card-parts/faces.ts';
import { unwatch, watchInView } from '../card-parts/in-view.ts';
import { nodeAriaFor, setChip, statusWord, tickerFor } from '../card-parts/status-line.ts';
import { whenNew } from '../card-parts/when-new.ts';
import type { Colour } from '../live-model/board.ts';
import { forAgent, roleOf } from '../live-model/agent-words.ts';
import { liveOf, statusOf } from '../live-model/statuses.ts';
import { S, type NodeKey } from '../live-model/store.ts';
import { RM } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { clip, shortName } from '../page/text.ts';
import { F, RTL } from '../words/language.ts';
import { t } from '../words/words.ts';
import { agentOfNode, NODES, TREE, V, type MapNode } from './map-state.ts';
import type { TreeNode } from './tree.ts';

const LEAVES_MS = 460;
const CHIP_MS = 1850;
const ROLL_MS = 380;

let layer: HTMLElement;
export const drawNodesIn = (element: HTMLElement) => void (layer = element);

export function applyPos({ el, x, y }: MapNode) {
  el.style.transform = `translate(${x.toFixed(1)}px, ${y.toFixed(1)}px)`;
}

const entryClass = (kind: TreeNode['kind'], firstLayout: boolean) =>
  kind === 'eph' && !firstLayout ? 'grows' : 'enters';

export function createNode(laid: TreeNode, index: number, firstLayout: boolean): MapNode {
  const { key, kind, id, x, y, w, h: height, depth } = laid;
  const el = h('.node', { dataset: { key }, class: entryClass(kind, firstLayout) });
  const node: MapNode = {
    ...{ key, kind, id, x, y, w, h: height, depth, el },
    ...{ tx: x, ty: y, fx: x, fy: y },
    ...{
      refs: {},
      last: {},
      compact: laid.compact,
      leaving: false,
      ctx: laid.ctx,
      ids: [],
      count: 0,
      pops: 0,
    },
  };
  const parent = NODES.get(TREE.parent.get(key) ?? '');
  if (kind === 'eph' && !firstLayout && parent) Object.assign(node, { x: parent.x + 20 * F, y: parent.y });
  const delay = firstLayout ? 14 * Math.min(index, 46) : 9 * Math.min(index % 60, 40);
  el.style.setProperty('--enters-after', `${delay}ms`);
  el.addEventListener(
    'animationend',
    ({ target }) => target === el.firstElementChild && el.classList.remove('enters', 'grows'),
  );
  buildCard(node);
  sizeNode(node);
  applyPos(node);
  NODES.set(key, node);
  layer.append(el);
  watchInView(el);
  return node;
}

export function sizeNode({ el, w, h: height }: MapNode) {
  el.style.width = `${w}px`;
  el.style.height = `${height}px`;
}

/** Creates the parts of a card; the next paint fills them. */
export function buildCard(node: MapNode) {
  const part = (spec: string) => h(spec);
  const refs = { nm: part('b.nm'), rl: part('span.rl'), chip: part('span.chip'), tick: part('span.tick') };
  const { nm, rl, chip, tick } = refs;
  const mg = part('span.mg');
  const halo = part('span.halo');
  const parts: Record<MapNode['kind'], () => (HTMLElement | SVGElement)[]> = {
    agent: () => [
      avatarEl(agentOfNode(node)),
      node.compact
        ? h('span.lines', nm, rl)
        : h('span.lines', h('span.top', nm, mg), rl, h('span.state', chip, tick)),
      ...(node.compact ? [chip] : []),
    ],
    owner: () => [h('span.av.me', ico('person')), h('span.lines', nm, rl)],
    eph: () => [
      h('span.sub', ico('spark')),
      h('span.lines', h('span.top', nm, h('small', t('temp'))), rl, h('span.state', chip, tick)),
    ],
    fold: () => [part('span.stack'), h('span.lines', nm, rl), ico('chevD')],
    foldx: () => [ico('chevU'), nm],
  };
  const children = parts[node.kind]();
  const card = h('.mc', { class: node.kind }, ...children);
  node.refs = { ...refs, card, mg, halo, stack: children[0] as HTMLElement };
  if (node.compact) delete node.refs.tick;
  node.last = { picture: node.kind === 'agent' ? safeAvatar(agentOfNode(node)) : '' };
  const { activeElement } = document;
  const hadFocus = node.el.contains(activeElement);
  fill(node.el, card, halo);
  const takesFocus = node.kind !== 'owner' && node.kind !== 'eph';
  if (takesFocus) card.tabIndex = 0;
  card.role = takesFocus ? 'button' : 'img';
  if (hadFocus) card.focus({ preventScroll: true });
}

function writeText(node: MapNode, part: string, text: string, tip = text) {
  const element = node.refs[part];
  if (!element) return;
  whenNew(node.last, part, text, () => {
    element.textContent = text;
    element.hidden = text === '';
    element.title = tip;
  });
}

export function paintNode(node: MapNode | undefined) {
  if (!node || node.leaving) return;
  const paint = { agent: paintAgent, eph: paintEph, owner: paintOwner, fold: paintFold, foldx: paintFoldx };
  paint[node.kind](node);
}

const writeClass = (node: MapNode, ...marks: (string | false)[]) =>
  whenNew(node.last, 'class', ['mc', node.kind, ...marks].filter(Boolean).join(' '), (classes) => {
    node.refs.card!.className = classes;
  });
const writeLabel = (node: MapNode, label: string) =>
  whenNew(node.last, 'aria', label, () => (node.refs.card!.ariaLabel = label));

function paintAgent(node: MapNode) {
  const agent = agentOfNode(node);
  if (!agent) return;
  if (safeAvatar(agent) !== node.last.picture) buildCard(node);
  const { refs, key, compact, ctx } = node;
  const status = statusOf(key);
  writeClass(node, `s-${status}`, compact && 'compact', ctx && 'ctx', S.selected === agent.id && 'sel');
  const role = roleOf(agent);
  writeText(node, 'nm', role || agent.name, agent.name);
  writeText(node, 'rl', role && shortName(agent.name));
  whenNew(node.last, 'status', statusWord(status, agent), () => setChip(refs.chip!, status, agent));
  const reports = compact ? 0 : (S.kids.get(agent.id)?.length ?? 0);
  whenNew(node.last, 'reports', String(reports), () => {
    fill(refs.mg!, ico('org'), String(reports));
    refs.mg!.hidden = !reports;
    refs.mg!.title = forAgent(agent, t('manages', { n: reports }));
  });
  const { text, live } = tickerFor(key, agent, status);
  setTick(node, forAgent(agent, text), live);
  writeLabel(node, nodeAriaFor(agent, t(`s_${status}`)));
  whenNew(node.last, 'answer', compact ? '' : answerOf(agent.id), (state) => {
    refs.ans?.remove();
    if (state) refs.card!.append((refs.ans = answerChip(state as 'final' | 'interim')));
  });
}

function paintEph(node: MapNode) {
  const record = S.ephByKey.get(node.key);
  if (!record) return;
  const status = statusOf(node.key);
  const name = record.name || t('subAgent');
  writeClass(node, `s-${status}`);
  writeText(node, 'nm', name);
  writeText(node, 'rl', record.goal);
  whenNew(node.last, 'status', status, () => setChip(node.refs.chip!, status));
  const ticker = liveOf(node.key)?.ticker || t(status === 'queued' ? 's_queued' : 'tk_working');
  setTick(node, ticker, status !== 'failed' && status !== 'blocked');
  writeLabel(node, t('ephAria', { name, status: t(`s_${status}`) }));
}

function paintOwner(node: MapNode) {
  const n = S.vis.length;
  const isSending = [...S.missions.values()].some(({ ownerPulse }) => ownerPulse);
  writeClass(node, isSending && 'sending');
  writeText(node, 'nm', t('you'));
  writeText(node, 'rl', `${t('owner')} · ${t('na_teamN', { n })}`);
  writeLabel(node, t('ownerAria', { n }));
}

function paintFold(node: MapNode) {
  const { ids, refs } = node;
  whenNew(node.last, 'ids', ids.join(), () => {
    fill(refs.stack!, fewFaces(ids));
    refs.nm!.textContent = t('foldN', { n: ids.length });
    refs.rl!.textContent = t('foldSub');
    refs.card!.ariaLabel = t('foldAria', { n: ids.length });
    refs.card!.ariaExpanded = 'false';
  });
}

function paintFoldx(node: MapNode) {
  writeText(node, 'nm', t('collapse', { n: node.count }));
  node.refs.card!.ariaExpanded = 'true';
}

/** Writes a card's line about current work. While the agent works, each new text rolls in. */
function setTick(node: MapNode, text: string, live: boolean) {
  const { tick } = node.refs;
  if (!tick) return;
  whenNew(node.last, 'live', String(live), () => tick.classList.toggle('live', live));
  const had = Boolean(node.last.tick);
  whenNew(node.last, 'tick', text, () => {
    tick.title = text;
    const next = h('span', text);
    if (!live || !had || RM.on) return void fill(tick, next);
    const old = tick.lastElementChild!;
    fill(tick, old, next);
    old.classList.add('out');
    next.classList.add('in');
    setTimeout(() => old.remove(), ROLL_MS);
  });
}

/** A short text that floats away beside a card. */
export function popChip(key: NodeKey, text: string, kind: '' | 'err' | 'amb') {
  const node = NODES.get(key);
  if (!node || node.leaving || !text || RM.on || node.pops >= 3) return;
  node.pops++;
  const chip = h('span.pop', { class: `${kind} ${V.mode}` }, clip(text, 40));
  chip.dir = RTL ? 'rtl' : 'ltr';
  node.el.append(chip);
  setTimeout(() => {
    node.pops--;
    chip.remove();
  }, CHIP_MS);
}

export function removeNode(node: MapNode, focusElsewhere: () => void) {
  node.leaving = true;
  if (node.el.contains(document.activeElement)) focusElsewhere();
  node.el.classList.add('leaves');
  setTimeout(() => node.leaving && dropNode(node), LEAVES_MS);
}

/**
 * Removes a node and its card. May be called again for a node whose card has come back since: the new node of the same
 * key then stays.
 */
export function dropNode(node: MapNode) {
  unwatch(node.el);
  node.el.remove();
  if (NODES.get(node.key) === node) NODES.delete(node.key);
}

export function flash(key: NodeKey, colour: Colour) {
  const halo = NODES.get(key)?.refs.halo;
  if (!halo || RM.on) return;
  for (const animation of halo.getAnimations()) animation.cancel();
  const colours = { '': 'var(--work)', a: 'var(--wait)', r: 'var(--fail)' };
  halo.animate(
    [
      { opacity: 1, transform: 'scale(1)', boxShadow: `0 0 0 2px ${colours[colour]}` },
      { opacity: 0, transform: 'scale(1.07, 1.2)', boxShadow: `0 0 0 2px ${colours[colour]}` },
    ],
    { duration: 900, easing: 'ease-out' },
  );
}
