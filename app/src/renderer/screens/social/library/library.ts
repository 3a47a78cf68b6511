// The published posts, with their numbers and how each did compared with the others.
import { choiceButtons } from '../../../controls/choice-buttons.ts';
import { iconButton } from '../../../controls/icon-button.ts';
import { button } from '../../../shared/element.ts';
import { longList } from '../../../shared/long-list.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { formatNumber } from '../../../words/figures.ts';
import { badge, h, loadedView, openAddress, type ScreenContext } from '../../host/index.ts';
import { businessDot, icon, networkLabel, networkTile } from '../../kits/social/index.ts';
import type { Hub, HubView } from '../hub.ts';
import { itemLink } from '../item-link.ts';
import { numberText } from '../number-text.ts';
import { postTime } from '../post-time.ts';
import type { Business, LibraryEntry } from '../records.ts';
import { named, t } from '../words.ts';

const PERIODS = ['30', '90', '0'] as const;
const COLUMNS = ['content', 'published', 'views', 'likes', 'comments', 'saves', 'shares', 'verdict'];
const tones = { worked: 'ok', did_not: 'bad' } as const;

export function libraryView(ctx: ScreenContext, hub: Hub): HubView {
  let days: (typeof PERIODS)[number] = '90';
  const periods = choiceButtons(
    { class: 'segmented', name: () => t('library.cols.published') },
    PERIODS,
    (one) =>
      button('', named('library.period', one), () => {
        if (one === days) return;
        days = one;
        periods.mark(days);
        void view.reload();
      }),
  );
  periods.mark(days);

  const body = h('tbody');
  const table = h(
    'table.hub-table',
    h(
      'thead',
      h(
        'tr',
        COLUMNS.map((column) => h('th', { scope: 'col' }, heading(column))),
      ),
    ),
    body,
  );
  const rows = longList<Row>(body, (row) => tableRow(hub, row));
  const view = loadedView(ctx, {
    load: () => hub.calls.library(hub.filter, Number(days)),
    paint(entries) {
      if (!entries.length) return h('p.empty', t('library.empty'));
      const zone = hub.zone();
      rows.show(entries.map((entry) => ({ ...entry, zone, of: hub.businessOf(entry.business) })));
      return table;
    },
    failed: t('genericError'),
  });
  const whenOther = whenDifferent([hub.zone(), hub.businessNames()]);
  return {
    node: h('.ns-stack', h('div', periods.node), view.node, h('p.ns-faint', t('library.note'))),
    refresh: view.reload,
    update: () => whenOther([hub.zone(), hub.businessNames()], () => view.repaint()),
  };
}

const heading = (column: string) => named('library.cols', column);

/** An entry with everything else that its row shows. */
type Row = LibraryEntry & { zone: string; of: Business };

/** The row of one post. In a narrow hub each row is a card, so each cell also contains its heading. */
function tableRow(hub: Hub, entry: Row) {
  const { label, color } = entry.of;
  const { ctx } = hub;
  const number = (column: 'views' | 'likes' | 'comments' | 'saves' | 'shares') =>
    h('td.hub-number', { dataset: { heading: heading(column) } }, numberText(entry[column]));
  const open = iconButton(
    'external',
    () => t('library.open'),
    () => openAddress(entry.address),
  );
  return h(
    'tr',
    h(
      'td.hub-what',
      h(
        '.hub-row',
        h(
          'span.hub-thumb',
          entry.poster
            ? h('img', { src: ctx.media(entry.poster), alt: '', loading: 'lazy' })
            : icon('image', 18),
          networkTile(entry.platform, { size: 16 }),
        ),
        h(
          '.hub-lines',
          itemLink(hub, entry.item, entry.title),
          h('span.ns-faint', businessDot(color), ' ', h('bdi', label), ` · ${networkLabel(entry.platform)}`),
        ),
      ),
    ),
    h(
      'td',
      { dataset: { heading: heading('published') } },
      h(
        '.hub-lines',
        h('span.hub-when', postTime(entry.published, entry.zone), entry.address && open),
        entry.window &&
          h('span.ns-faint', t('library.measured', { w: named('library.windows', entry.window) })),
      ),
    ),
    number('views'),
    number('likes'),
    number('comments'),
    number('saves'),
    number('shares'),
    h(
      'td',
      { dataset: { heading: heading('verdict') } },
      h(
        '.hub-lines',
        badge(named('library.verdict', entry.verdict), tones[entry.verdict as keyof typeof tones] ?? ''),
        entry.vsMedian !== null &&
          h('span.ns-faint', t('library.vsMedian', { x: formatNumber(entry.vsMedian) })),
      ),
    ),
  );
}
