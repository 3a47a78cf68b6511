// Approved content that waits for a time, as cards that are dragged onto the calendar.
import { dragAs } from '../../../controls/dragging.ts';
import { firstRows, grownList } from '../../../shared/long-list.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { liveRows } from '../../../shared/rows-by-id.ts';
import { fill, h } from '../../host/index.ts';
import { businessDot, networkTile } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import type { Item } from '../records.ts';
import { t } from '../words.ts';
import { POST_TYPE } from './chip.ts';

interface Ways {
  begin(item: Item, node: HTMLElement): void;
  end(): void;
  /** Picks the item up by keyboard, with Space. */
  lift(item: Item): void;
}

export function tray(hub: Hub, { begin, end, lift }: Ways) {
  const none = h('p.ns-faint', t('gantt.trayEmpty'));
  const list = h('ul.gantt-tray-cards');
  const heading = h('h3', { tabIndex: -1 }, t('gantt.tray'));
  const node = h(
    'section.gantt-tray',
    heading,
    h('p.ns-faint.gantt-tray-hint', t('gantt.trayHint')),
    none,
    list,
  );
  const rows = liveRows<Item>(
    list,
    () => {
      let shown: Item | undefined;
      const row = h('li.gantt-tray-card', {
        onkeydown(event) {
          if (event.key !== ' ' || !shown) return;
          event.preventDefault();
          lift(shown);
        },
      });
      const whenOther = whenDifferent();
      row.addEventListener('dragstart', () => shown && begin(shown, row));
      row.addEventListener('dragend', end);
      return {
        row,
        update(item) {
          if (!shown) dragAs(row, POST_TYPE, item.id);
          shown = item;
          const { id, title, cover, platforms } = item;
          const { color, label } = hub.businessOf(item.business);
          whenOther([title, cover?.poster, platforms, color, label], () =>
            fill(
              row,
              h(
                'span.hub-thumb',
                cover?.poster &&
                  h('img', { src: hub.ctx.media(cover.poster), alt: '', loading: 'lazy', draggable: false }),
              ),
              h(
                '.hub-lines',
                h(
                  'button.hub-link',
                  { type: 'button', onclick: () => hub.openItem(id) },
                  h('bdi', { 'data-row-name': '' }, title),
                ),
                h('span.ns-faint', businessDot(color), ' ', h('bdi', label)),
                h(
                  'span.gantt-networks',
                  platforms.map((network) => networkTile(network, { size: 16 })),
                ),
              ),
            ),
          );
        },
      };
    },
    heading,
  );

  const cards = grownList(list, rows.show, firstRows(12));

  return {
    node,
    show(items: Item[]) {
      const waiting = items.filter(({ stage }) => stage === 'approved');
      cards.show(waiting);
      none.hidden = waiting.length > 0;
    },
    focus(id: string) {
      cards.reach((item) => item.id === id);
      list.querySelector<HTMLElement>(`[data-id="${CSS.escape(id)}"] button`)?.focus({ preventScroll: true });
    },
  };
}
