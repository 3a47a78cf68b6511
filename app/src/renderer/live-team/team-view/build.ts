// Puts the cards into their places: in departments that fit the window's width, or on a plane that moves and zooms.
import { h } from '../../shared/h.ts';
import { fewFaces } from '../card-parts/faces.ts';
import { deptLabel, roleOf, sayName } from '../live-model/agent-words.ts';
import { isWorkingSt } from '../live-model/status-names.ts';
import { statusOf } from '../live-model/statuses.ts';
import { agentKey, S } from '../live-model/store.ts';
import { ico } from '../page/icons.ts';
import { fieldsOf } from '../live-model/records.ts';
import { clamp, str } from '../page/text.ts';
import { RTL } from '../words/language.ts';
import { t } from '../words/words.ts';
import { paintWallCard, wallCard } from './cards.ts';
import { shapeCircle, shapeFocus, shapeGrid, shapeTree, type Centres } from './shapes.ts';
import { wallOrder, type Department, type Placed, type WallModel } from './wall-model.ts';
import { TW, wall, WALL_M, wallDim, wallPlane, type CardKind } from './wall-state.ts';

/** Buttons that other features add to the header of a department. */
export const departmentActs: ((head: string | undefined, members: string[]) => HTMLElement)[] = [];

function ownerChip() {
  const n = S.vis.length;
  const line = `${t('owner')} · ${t('na_teamN', { n })}`;
  return (TW.ownerEl = h('.w-owner', ico('person'), h('b', t('you')), h('span', line)));
}

function cardOf(id: string, extra: CardKind) {
  const card = wallCard(id);
  card.extra = extra;
  card.el.style.left = card.el.style.top = '';
  return card.el;
}

/** The button that shows and hides idle agents without a team. */
function foldButton({ looseFolded, looseShown, canClose }: WallModel, toggle: () => void) {
  if (looseFolded.length) {
    return h(
      'button.w-fold',
      { type: 'button', onclick: toggle },
      h('span.stack', fewFaces(looseFolded)),
      h('span', h('b', t('foldN', { n: looseFolded.length })), h('small', t('foldSub'))),
      ico('chevD'),
    );
  }
  if (!canClose) return null;
  const label = t('collapse', { n: looseShown.length });
  return h('button.w-fold', { type: 'button', onclick: toggle }, ico('chevU'), h('b', label));
}

export function buildFlow(model: WallModel, toggleFold: () => void) {
  const { main, inner, content } = wall();
  main.classList.remove('plane');
  inner.classList.remove('plane');
  content.className = '';
  content.removeAttribute('style');
  TW.plane?.replaceChildren();
  TW.ownerEl = undefined;

  const teams = model.teams.map(({ id, depts, direct }) => {
    const lead = S.byId.get(id)!;
    const company = str(fieldsOf(lead.meta.team_profile).company_name);
    const name = sayName(lead);
    return h(
      'section.w-team',
      company && h('h2', company),
      h('.w-top', !TW.ownerEl && ownerChip(), cardOf(id, 'top')),
      h(
        '.w-depts',
        depts.map(({ head, members }) => department(departmentName(head), head, members)),
        direct.length > 0 && department(t('wDirectOf', { name }), undefined, direct),
      ),
    );
  });
  content.replaceChildren(...teams);
  if (model.looseShown.length) {
    if (!TW.ownerEl) content.append(h('.w-top', ownerChip()));
    content.append(h('.w-loose', ...model.looseShown.map((id) => cardOf(id, ''))));
  }
  const fold = foldButton(model, toggleFold);
  if (fold) content.append(fold);
  TW.ver++;
}

const departmentName = (head: Department['head']) => {
  const agent = S.byId.get(head)!;
  return deptLabel(agent) || roleOf(agent) || agent.name;
};

function department(label: string, head: string | undefined, members: string[]) {
  const count = members.length + Number(head !== undefined);
  return h(
    'section.w-dept',
    h(
      'header',
      h('h3', { dir: 'auto' }, label),
      h('hr'),
      h('span', [count]),
      ...departmentActs.map((act) => act(head, members)),
    ),
    head !== undefined && cardOf(head, 'head'),
    h('.w-members', ...members.map((id) => cardOf(id, ''))),
  );
}

const isUniform = () =>
  TW.shape === 'grid' || TW.shape === 'focus' || (TW.shape === 'free' && TW.freeUniform);

export function buildPlane(model: WallModel, toggleFold: () => void) {
  const { main, inner, content } = wall();
  const order = wallOrder(model);
  const plane = (TW.plane ??= h('div', { id: 'wallPlane' }));
  const kinds: Record<Placed['kind'], CardKind> = { top: 'top', head: 'head', member: '', loose: '' };
  plane.replaceChildren(
    ownerChip(),
    ...order.map(({ id, kind }) => cardOf(id, isUniform() ? '' : kinds[kind])),
  );
  content.className = TW.shape === 'free' ? 'plane free' : 'plane';
  content.replaceChildren(h('.w-sized', plane));
  const fold = foldButton(model, toggleFold);
  if (fold) content.append(fold);
  main.classList.add('plane');
  inner.classList.add('plane');
  for (const { id } of order) paintWallCard(id);
  wallArrange(model, order);
  TW.ver++;
}

const isWorkingNow = (id: string) => isWorkingSt(statusOf(agentKey(id)));
export const busyIds = (order: Placed[]) => order.map(({ id }) => id).filter(isWorkingNow);

export function wallArrange(model: WallModel, order = wallOrder(model)) {
  if (TW.shape === 'free') placeFree(order);
  else placeShape(model, order);
  wallPutCards();
  if (TW.fitNext || !TW.s) TW.s = (TW.shape === 'free' && TW.freeS) || wallFitScale();
  TW.fitNext = false;
}

function centresOf(model: WallModel, order: Placed[]): Centres {
  const { main } = wall();
  const area = { w: main.clientWidth, h: main.clientHeight };
  switch (TW.shape) {
    case 'tree':
      return shapeTree(model, wallDim);
    case 'circle':
      return shapeCircle(model, wallDim);
    case 'focus':
      return shapeFocus(order, isWorkingNow, area, wallDim);
    default:
      return shapeGrid(
        order.map(({ id }) => id),
        area,
        wallDim,
      );
  }
}

function placeShape(model: WallModel, order: Placed[]) {
  const centres = centresOf(model, order);
  const mirrored = RTL && TW.shape !== 'focus' ? -1 : 1;
  TW.pos = new Map(
    [...centres].map(([id, { x, y }]) => {
      const { w, h } = wallDim(id);
      return [id, { x: x * mirrored - w / 2, y: y - h / 2 }];
    }),
  );
  const places = [...TW.pos].map(([id, { x, y }]) => ({ left: x, right: x + wallDim(id).w, top: y }));
  const left = Math.min(...places.map((place) => place.left));
  const right = Math.max(...places.map((place) => place.right));
  const top = Math.min(...places.map((place) => place.top));
  const owner = wallDim('owner');
  const root = order[0];
  const rootAt = root && TW.pos.get(root.id);
  if (!rootAt) return void TW.pos.set('owner', { x: WALL_M, y: WALL_M });
  TW.pos.set(
    'owner',
    isUniform()
      ? { x: (left + right - owner.w) / 2, y: top - 22 - owner.h }
      : { x: rootAt.x + (wallDim(root.id).w - owner.w) / 2, y: rootAt.y - 16 - owner.h },
  );
  const highest = Math.min(top, TW.pos.get('owner')!.y);
  for (const place of TW.pos.values()) {
    place.x += WALL_M - left;
    place.y += WALL_M - highest;
  }
}

/** Places the cards in the owner's own arrangement, and new agents in rows below it. */
function placeFree(order: Placed[]) {
  const ids = order.map(({ id }) => id);
  const known = ids.filter((id) => TW.free.has(id));
  const bottom = Math.max(0, ...known.map((id) => TW.free.get(id)!.y + wallDim(id).h));
  TW.pos = new Map(known.map((id) => [id, { ...TW.free.get(id)! }]));
  ids
    .filter((id) => !TW.free.has(id))
    .forEach((id, at) =>
      TW.pos.set(id, { x: 30 + (at % 8) * 172, y: bottom + 40 + Math.floor(at / 8) * 190 }),
    );
  const owner = wallDim('owner');
  const root = order[0]?.id ?? '';
  const { x = WALL_M, y = WALL_M } = TW.pos.get(root) ?? {};
  const above = { x: x + (wallDim(root).w - owner.w) / 2, y: Math.max(0, y - 18 - owner.h) };
  TW.pos.set('owner', TW.free.get('owner') ?? above);
}

export function wallPutCards() {
  let [right, bottom] = [0, 0];
  // measured before the first move, or the whole page would be laid out again for each card
  const sizes = new Map([...TW.pos.keys()].map((id) => [id, wallDim(id)]));
  for (const [id, { x, y }] of TW.pos) {
    const el = id === 'owner' ? TW.ownerEl : TW.cards.get(id)?.el;
    const { w, h } = sizes.get(id)!;
    if (el) Object.assign(el.style, { left: `${x}px`, top: `${y}px` });
    right = Math.max(right, x + w);
    bottom = Math.max(bottom, y + h);
  }
  TW.W = Math.max(right + WALL_M, TW.shape === 'free' ? TW.minW : 0);
  TW.H = bottom + WALL_M;
}

export const wallPad = () => Number.parseFloat(getComputedStyle(wall().inner).paddingTop) || 70;

export function wallFitScale(): number {
  if (!TW.W || !TW.H) return 1;
  const { main } = wall();
  const fits = Math.min((main.clientWidth - 44) / TW.W, (main.clientHeight - wallPad() - 34) / TW.H);
  return clamp(fits, 0.2, 1.15);
}

/** A signature of everything that decides where cards stand. The view is rebuilt when the signature changes. */
export const wallSig = ({ teams, looseShown, looseFolded, canClose }: WallModel) =>
  JSON.stringify([
    wallPlane() ? TW.shape : 'flow',
    teams.map(({ id, depts, direct }) => [id, depts.map(({ head, members }) => [head, members]), direct]),
    looseShown,
    looseFolded.length,
    canClose,
    S.vis.length,
  ]);
