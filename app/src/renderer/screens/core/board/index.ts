// The board: a tile for each piece of work on the owner's request, with its result, and lines from the heading to the
// tiles.
import { rowsById } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { h, setText, type ScreenContext } from '../../host/index.ts';
import { isChoosing, type Approvals } from '../approvals.ts';
import type { Plans } from '../conversation/plan.ts';
import type { CoreNews } from '../news.ts';
import { redrawKey, type Products } from '../results/products.ts';
import type { SmallViews } from '../results/small-view.ts';
import type { Approval } from '../routes.ts';
import { sinceClock } from '../since-clock.ts';
import type { Systems } from '../system-map/systems.ts';
import { faceOf, type Team } from '../team.ts';
import { plain } from '../text.ts';
import { t } from '../words.ts';
import { approvalOf, kindOf, kindOfPart, type Card } from './card.ts';
import { gridFor } from './grid.ts';
import type { Mission } from './mission.ts';
import { kindIcon, drawingOfWork } from './work-drawings.ts';
import { headOf, isAtWork, isMoving, isPlanned, tilesOf, type Tile } from './tiles.ts';
import { wireLayer } from './wires.ts';

interface Parts {
  ctx: ScreenContext;
  stage: HTMLElement;
  mission: Mission;
  team: Team;
  approvals: Approvals;
  products: Products;
  views: SmallViews;
  plans: Plans;
  systems: Systems;
}

export type Board = ReturnType<typeof openBoard>;

export function openBoard(parts: Parts, { changed, wanted, systemDone }: CoreNews) {
  const { ctx, stage, mission, team, approvals, products, views, plans, systems } = parts;
  const approvalRow = approvals.rows();
  const title = h('strong');
  const clock = h('time');
  const head = h(
    'div.core-board-head',
    { role: 'status' },
    h('span.core-mark', { ariaHidden: 'true' }),
    title,
  );
  const sysButton = h('button', { type: 'button', hidden: true, dataset: { act: 'system' } }, t('sysOpen'));
  sysButton.onclick = () => wanted.tell({ of: 'system', id: systems.current() });
  const grid = h('div.core-grid');
  const node = h(
    'section.core-board',
    { ariaLabel: t('boardTitle'), hidden: true },
    h('div', head, clock, sysButton),
    grid,
  );
  const wires = wireLayer();
  const rows = rowsById<Tile>(grid, buildTile);
  const whenSize = whenDifferent();
  let clockFrom = 0;
  let hasWorked = false;

  const kindOfCard = (card: Card) => kindOf(card, mission.kinds());

  function tilesNow(): Tile[] {
    const plan = plans.now();
    if (!mission.cards().length)
      for (const part of plan?.parts ?? []) mission.partIs(part.title, kindOfPart(part));
    return tilesOf({
      cards: mission.cards(),
      runs: mission.runs(),
      waiting: approvals.waiting(),
      plan,
      kinds: mission.kinds(),
      system: systems.of(systems.current()),
      memberOf: team.of,
      productsOf: products.of,
    });
  }

  /**
   * Tells the listeners once that the agents have finished the business system (its page, posts and phone agent), if
   * the board showed them at work.
   */
  function tellEnd(tiles: Tile[]) {
    if (isMoving(tiles)) hasWorked = true;
    const current = systems.current();
    if (!hasWorked || isMoving(tiles) || !tiles.length || !current) return;
    hasWorked = false;
    systemDone.tell(current);
  }

  function paint() {
    if (mission.cards().length) plans.drop();
    const tiles = tilesNow();
    const hasWork = isPlanned(plans.now()) || tiles.length > 0;
    const stands = [...grid.children].map((row) => (row as HTMLElement).dataset.id).join();
    // the approval buttons must not move under the pointer; the board is painted once the pointer has left
    if (isChoosing(grid) && tiles.map(({ id }) => id).join() !== stands) return;

    node.hidden = !hasWork;
    rows.show(tiles);
    paintHead(tiles);
    tellEnd(tiles);
    whenSize([tiles.length, hasWork], layout);
    drawWires();
  }

  function paintHead(tiles: Tile[]) {
    const plan = plans.now();
    const words = headOf(tiles, plan);
    setText(title, words);
    sysButton.hidden = !systems.current();
    clockFrom = isPlanned(plan) ? (plan?.at ?? 0) : isAtWork(tiles) ? mission.since() : 0;
    tick();
  }

  function tick() {
    const words = clockFrom ? sinceClock(clockFrom) : '';
    setText(clock, words);
  }

  function buildTile(first: Tile) {
    let tile = first;
    const face = h('span.core-tile-face');
    const name = h('strong', { dir: 'auto', 'data-row-name': '' });
    const line = h('span', { dir: 'auto' });
    const count = h('small.core-count');
    const media = h('div.core-media');
    const asks = h('div.core-asks');
    const view = h('div.core-tile-view', media, asks);
    const foot = h(
      first.card || first.audience ? 'button.core-tile-foot' : 'div.core-tile-foot',
      face,
      h('span', name, line),
      count,
    );
    const row = h('article.core-tile', view, foot);
    const [whenFace, whenMedia, whenAsks] = [whenDifferent(), whenDifferent(), whenDifferent()];

    const open = () => {
      if (tile.card) wanted.tell({ of: 'card', card: tile.card, from: view });
      else if (tile.audience) wanted.tell({ of: 'product', product: tile.audience, from: view });
    };
    foot.onclick = open;
    view.onclick = ({ target }) => {
      if (!(target as Element).closest('button, a')) open();
    };

    function update(next: Tile) {
      const { card, state, kind, member, product, approval } = (tile = next);
      if (row.dataset.state && row.dataset.state !== 'done' && state === 'done') row.classList.add('burst');
      row.dataset.state = state;
      row.dataset.kind = kind;
      if (card) foot.ariaLabel = `${next.name}. ${next.line}. ${plain(card.goal)}`;
      setText(name, next.name);
      setText(line, next.line);
      setText(count, next.count > 1 ? String(next.count) : '');
      whenFace([next.name, member?.avatar, kind], () => {
        const drawn = next.isCores ? h('span.core-mark') : member ? faceOf(member, ctx) : kindIcon(kind);
        face.replaceChildren(drawn);
      });
      whenMedia([product && redrawKey(product), kind], () =>
        media.replaceChildren(product ? views.make(product) : drawingOfWork(kind)),
      );
      whenAsks(approval?.id, () => asks.replaceChildren(...(approval ? [approvalRow(approval)] : [])));
    }
    update(first);
    return { row, update };
  }

  function layout() {
    const { columns, width } = gridFor(grid.childElementCount || 1, stage.clientWidth, stage.clientHeight);
    grid.style.gridTemplateColumns = `repeat(${columns}, ${width}px)`;
    drawWires();
  }

  const drawWires = () => wires.draw(stage, node.hidden ? null : head, [...grid.children] as HTMLElement[]);

  // paints what had to wait while the pointer was on an approval button
  node.onmouseleave = () => changed.tell();
  return {
    node,
    wires: wires.node,
    paint,
    /** Whether the board has work to show, which includes a request that is still being planned. */
    hasWork: () => !node.hidden,
    layout,
    tick,
    kindOfCard,
    /** Whether a tile shows this approval, so that the conversation leaves it out. */
    shows: (approval: Approval) =>
      mission.cards().some((card) => approvalOf(card, [approval])) ||
      (approval.run_id !== undefined && mission.runs().has(approval.run_id)),
  };
}
