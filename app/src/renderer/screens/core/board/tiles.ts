// The tiles of the board: questions to the owner, planned parts, the work of each agent, and the description of the
// customers (the audience) for whom agents build a business system, such as a page with posts and a phone agent.
import { approvalWords } from '../approvals.ts';
import type { Plan } from '../conversation/plan.ts';
import type { Member } from '../member.ts';
import { ofSystem, onTile, type Product } from '../results/products.ts';
import type { Approval } from '../routes.ts';
import type { BusinessSystem } from '../system-map/system.ts';
import { t } from '../words.ts';
import {
  approvalOf,
  kindOf,
  kindOfPart,
  kindOfWork,
  kindWord,
  lineOf,
  nameOf,
  stateOf,
  stateWord,
  type Card,
  type CardState,
  type WorkKind,
} from './card.ts';

export interface Tile {
  id: string;
  state: CardState;
  kind: WorkKind;
  name: string;
  line: string;
  /** The card that opens when the tile is pressed. */
  card?: Card;
  member?: Member;
  approval?: Approval;
  product?: Product;
  /** How many results the work has besides the written answer. */
  count: number;
  /** Whether the agent manager itself asks the owner, rather than one of the other agents. */
  isCores?: boolean;
  /** On the tile about a business system's customers: their description, which opens when the tile is pressed. */
  audience?: Product;
}

interface Work {
  cards: Card[];
  /** The runs of the owner's request. */
  runs: ReadonlySet<string>;
  waiting: Approval[];
  /** The plan for the request. Undefined once the board has a card for the request. */
  plan: Plan | undefined;
  /** Kinds of the plan's parts, by title. */
  kinds: ReadonlyMap<string, WorkKind>;
  /** The business system (its page, posts and phone agent) that agents build for the request. */
  system: BusinessSystem | undefined;
  memberOf(agentId: string): Member | undefined;
  productsOf(card: Card, kind: WorkKind): Product[];
}

export function tilesOf(work: Work): Tile[] {
  const { cards, runs, waiting, plan, system } = work;
  const own = waiting.filter(
    (approval) =>
      approval.run_id &&
      runs.has(approval.run_id) &&
      !cards.some((card) => approvalOf(card, waiting) === approval),
  );
  const planned = cards.length ? [] : (plan?.parts ?? []);
  return [
    ...own.map((approval): Tile => ({
      id: `own ${approval.id}`,
      state: 'waiting',
      kind: kindOfWork(approvalWords(approval)),
      name: t('title'),
      line: stateWord('waiting'),
      approval,
      count: 0,
      isCores: true,
    })),
    ...planned.map((part, at): Tile => {
      const kind = kindOfPart(part);
      return { id: `part ${at}`, state: 'queued', kind, name: kindWord(kind), line: part.title, count: 0 };
    }),
    ...cards.map((card) => cardTile(card, work)),
    ...(cards.length && system?.audience ? [audienceTile(system)] : []),
  ];
}

function cardTile(card: Card, { waiting, kinds, memberOf, productsOf }: Work): Tile {
  const state = stateOf(card, waiting);
  const kind = kindOf(card, kinds);
  const made = productsOf(card, kind);
  const member = memberOf(card.who);
  return {
    id: card.id,
    state,
    kind,
    name: nameOf(card, member),
    line: lineOf(card, state),
    card,
    member,
    approval: approvalOf(card, waiting),
    product: onTile(card, kind, made),
    count: made.filter(({ type }) => type !== 'text').length,
  };
}

function audienceTile(system: BusinessSystem): Tile {
  const audience = ofSystem(system, 'audience');
  const words = { name: t('audTitle'), line: stateWord('done') };
  return { id: 'audience', state: 'done', kind: 'research', ...words, audience, product: audience, count: 0 };
}

const isOneOf = (tiles: Tile[], ...states: CardState[]) => tiles.some(({ state }) => states.includes(state));

export const isAtWork = (tiles: Tile[]) => isOneOf(tiles, 'working', 'queued');
/** Whether the work isn't finished: agents are busy, or the owner has to decide something. */
export const isMoving = (tiles: Tile[]) => isAtWork(tiles) || isOneOf(tiles, 'waiting');

/** Whether there still is a plan, and it has parts or agents have taken on the request. */
export const isPlanned = (plan: Plan | undefined) => Boolean(plan && (plan.hasTeam || plan.parts.length));

/** The heading of the board: how the work as a whole stands. */
export function headOf(tiles: Tile[], plan: Plan | undefined): string {
  if (isPlanned(plan)) return t(plan?.parts.length ? 'planReady' : 'planning');
  if (isAtWork(tiles)) return t('missionTitle');
  if (isOneOf(tiles, 'waiting')) return t('stWaiting');
  const failed = tiles.filter(({ state }) => state === 'failed').length;
  return failed ? `${t('stDone')} ${tiles.length - failed}/${tiles.length}` : t('allDone');
}
