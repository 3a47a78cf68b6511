// The team as cards and lines. The map isn't mirrored in right-to-left languages. Zoom and scroll position change only
// when the owner does something.
import { initialOf, avatarClassFor } from '../../../controls/avatar.ts';
import { button } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { localize, nameControl } from '../../../shared/localized-nodes.ts';
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { whenNear } from '../../../shared/when-near.ts';
import { joined } from '../../../words/figures.ts';
import { roleLabel } from '../../../words/role-label.ts';
import { mapLines } from './map-lines.ts';
import { layoutOverview, type Position } from './overview-layout.ts';
import { lineUpFrom, type OverviewModel, type OverviewNode } from './overview-model.ts';
import { shownName, stateMark, stateWord, timeText } from './overview-parts.ts';
import { t } from './words.ts';

const MARGIN = 24;
const ZOOM = { least: 0.35, most: 1.4, step: 0.1 };

interface Card {
  id: string;
  node: OverviewNode;
  position: Position;
  isDimmed: boolean;
  isSelected: boolean;
}

export function teamMap(select: (id: string) => void) {
  const lines = mapLines();
  const list = h('ul');
  const drawing = h('.map-drawing', lines.nodes, list);
  const area = h('.map-area', drawing);
  const viewport = h(
    '.map-viewport',
    { dir: 'ltr', tabIndex: 0, role: 'group', ariaLabel: () => t('overview_map') },
    area,
  );
  const near = whenNear('300px');
  const cards = rowsById(list, (card: Card) => mapCard(card, select, near), viewport);
  const drawSize = whenDifferent();
  let width = 0;
  let zoom = 1;
  let autoFit = true;

  function setZoom(wanted: number, most: number) {
    zoom = Math.min(most, Math.max(ZOOM.least, wanted));
    area.style.setProperty('--zoom', String(zoom));
  }

  function refit() {
    if (autoFit && width && viewport.clientWidth) setZoom((viewport.clientWidth - 20) / width, 1);
  }

  /** Zooms around the middle of the top edge. */
  function zoomBy(step: number) {
    const half = viewport.clientWidth / 2;
    const [x, y] = [Math.min(viewport.scrollLeft + half, area.offsetWidth) / zoom, viewport.scrollTop / zoom];
    const wasCentered = area.offsetWidth <= viewport.clientWidth;
    autoFit = false;
    setZoom(zoom + step, ZOOM.most);
    viewport.scrollTo((wasCentered ? width / 2 : x) * zoom - half, y * zoom);
  }

  function fit() {
    autoFit = true;
    refit();
  }

  const tool = (sign: string, name: () => string, act: () => void) =>
    nameControl(button('ghost', sign, act), name);
  const node = h(
    '.team-map',
    h(
      '.map-tools',
      { 'data-each-click': '' },
      h('span.map-legend', () => t('reports_to')),
      h('span.map-legend.handoff', () => t('overview_handoff')),
      tool(
        '−',
        () => t('overview_zoomOut'),
        () => zoomBy(-ZOOM.step),
      ),
      tool(
        '+',
        () => t('overview_zoomIn'),
        () => zoomBy(ZOOM.step),
      ),
      tool('↔', () => t('overview_fit'), fit),
    ),
    viewport,
  );
  // observes the outer size of the viewport, which doesn't change when a scroll bar appears
  const sizes = new ResizeObserver(refit);
  sizes.observe(viewport, { box: 'border-box' });

  /** Shows the matching agents and all agents above them in the team, who are dimmed unless they match too. */
  function show(model: OverviewModel, matching: Set<string>, selected: string) {
    const visible = new Set([...matching].flatMap((id) => lineUpFrom(id, model.parents)));
    const nodes = model.nodes.filter(({ id }) => visible.has(id));
    const layout = layoutOverview({
      nodes,
      parents: new Map([...model.parents].filter(([id]) => visible.has(id))),
    });
    const { positions } = layout;
    width = layout.width + 2 * MARGIN;
    // measures the map before the first cards are added, which is cheap and saves a second layout
    if (!list.childElementCount) refit();
    drawSize([width, layout.height], () => {
      area.style.setProperty('--width', `${width}px`);
      area.style.setProperty('--height', `${layout.height + 2 * MARGIN}px`);
    });

    lines.show(model.edges, positions);
    cards.show(
      nodes.flatMap((one) => {
        const { id } = one;
        const position = positions.get(id);
        return position
          ? [{ id, node: one, position, isDimmed: !matching.has(id), isSelected: id === selected }]
          : [];
      }),
    );
  }

  /** After a search, scrolls the map to a matching card if none is in view. Doesn't scroll the page. */
  function revealMatch() {
    if (!list.querySelector('.dimmed')) return;
    const view = viewport.getBoundingClientRect();
    const boxes = [...list.querySelectorAll('.map-card:not(.dimmed)')].map((card) =>
      card.getBoundingClientRect(),
    );
    const bottom = Math.min(view.bottom, innerHeight);
    const isInView = (box: DOMRect) =>
      box.left >= view.left && box.right <= view.right && box.top >= view.top && box.bottom <= bottom;
    const [box] = boxes;
    if (!box || boxes.some(isInView)) return;
    viewport.scrollBy(
      (box.left + box.right - view.left - view.right) / 2,
      (box.top + box.bottom - view.top - bottom) / 2,
    );
  }

  /**
   * Scrolls the map, but not the page, to the card that the owner has chosen: the map gets smaller when the details
   * open, and may then hide the card.
   */
  function reveal(id: string) {
    refit();
    const nearest = { block: 'nearest', inline: 'nearest', container: 'nearest' } as const;
    cardOf(id)?.scrollIntoView(nearest);
  }

  const cardOf = (id: string) => list.querySelector<HTMLElement>(`[data-id="${CSS.escape(id)}"] > button`);

  return {
    node,
    show,
    revealMatch,
    reveal,
    refit,
    cardOf,
    destroy: () => sizes.disconnect(),
  };
}

/** The card of an agent, which is filled when it comes near the visible part: a large team has hundreds of cards. */
function mapCard(
  first: Card,
  select: (id: string) => void,
  near: ReturnType<typeof whenNear>,
): LiveRow<Card> {
  const card = button('map-card', undefined, () => select(first.id));
  const row = h('li', { tabIndex: -1 }, card);
  const [drawPlace, drawState, drawContent] = [whenDifferent(), whenDifferent(), whenDifferent()];
  let latest = first.node;
  let isNear = false;

  function update({ node, position, isDimmed, isSelected }: Card) {
    drawPlace([position, isDimmed, isSelected], () => {
      row.style.translate = `${position.x}px ${position.y}px`;
      card.classList.toggle('dimmed', isDimmed);
      card.ariaPressed = String(isSelected);
    });
    const { name, state } = (latest = node);
    drawState([name, state], () => {
      card.dataset.state = state;
      localize(card, () => joined(shownName(name), stateWord(state)), 'ariaLabel');
    });
    if (isNear) fillCard();
  }

  function fillCard() {
    const { id, name, role, state, next, temporary } = latest;
    const work = latest.work.find(({ title }) => title)?.title;
    drawContent([name, role, state, next, work], () =>
      fill(
        card,
        h(
          'span.map-who',
          h('span.avatar', { class: avatarClassFor(id) }, name ? initialOf(name) : '◈'),
          h(
            'span.meta',
            h('span.name', { dir: 'auto' }, () => shownName(name)),
            h('span.sub', { dir: 'auto' }, () => (temporary ? t('overview_temporary') : roleLabel(role))),
          ),
        ),
        stateMark(state),
        h(
          'span.map-work',
          { dir: 'auto' },
          () => work ?? (next && joined(t('overview_nextRun'), timeText(next))),
        ),
      ),
    );
  }

  update(first);
  near.watch(row, () => {
    isNear = true;
    fillCard();
  });
  return { row, update };
}
