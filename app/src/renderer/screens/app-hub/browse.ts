// The App Hub's statistics, and all open tenders, in which owners ask for proposals to build an app.
import { button } from '../../shared/element.ts';
import { rowsAnew } from '../../shared/long-list.ts';
import { joined } from '../../words/figures.ts';
import { emptyNote, fill, h, loadedView, skeletons, type LoadedView } from '../host/index.ts';
import type { Hub } from './hub.ts';
import {
  budgetText,
  byLine,
  description,
  amountText,
  dueLine,
  proposalCount,
  tag,
  tile,
  titleLine,
} from './parts.ts';
import type { AppHubStats, AppTender } from './tenders.ts';
import { t } from './words.ts';

const FEATURES_ON_CARD = 3;

export function browseSection(hub: Hub, onCount: (count: number) => void): LoadedView {
  const { ctx, routes } = hub;
  const tiles = h('.app-hub-tiles', tilesOf());

  function load() {
    // a failure is ignored: the list below reports it, and its retry reads the statistics too
    ctx.cached('stats', routes.stats, (stats) => fill(tiles, tilesOf(stats))).catch(() => {});
    return routes.openTenders();
  }

  const cards = rowsAnew<AppTender>(
    () => h('.ns-cards'),
    (tender) => card(hub, tender),
  );
  function paint(tenders: AppTender[]) {
    onCount(tenders.length);
    if (tenders.length) return cards(tenders);
    const create = button('primary', t('acc_hub_create_btn'), () => hub.goTo('create'));
    return emptyNote(t('acc_hub_empty_browse'), t('acc_hub_empty_browse_sub'), create);
  }

  const list = loadedView(ctx, {
    key: 'open',
    load,
    paint,
    waiting: skeletons(2),
    failed: t('acc_hub_tenders_failed'),
  });
  return { ...list, node: h('.app-hub-browse', h('p.muted', t('acc_hub_intro')), tiles, list.node) };
}

/** Until the statistics are read, empty tiles reserve the space. */
const tilesOf = (stats?: AppHubStats) => [
  tile(stats?.total_tenders, t('acc_hub_stat_total')),
  tile(stats?.open_tenders, t('acc_hub_stat_open')),
  tile(stats?.total_proposals, t('acc_hub_stat_proposals')),
  tile(stats?.completed_deals, t('acc_hub_stat_completed')),
  tile(stats && amountText(stats.total_volume), t('acc_hub_stat_volume')),
];

function card({ openTender }: Hub, tender: AppTender) {
  const { features } = tender;
  const leftOut = features.length - FEATURES_ON_CARD;
  return h(
    'button.ns-card.app-hub-card',
    { type: 'button', onclick: () => openTender(tender) },
    h('span.app-hub-lines', titleLine(tender), byLine(tender.creator_name, tender.created_date)),
    description(tender.description),
    features.length > 0 &&
      h(
        'span.app-hub-tags',
        features.slice(0, FEATURES_ON_CARD).map((feature) => tag(feature)),
        leftOut > 0 && h('span.ns-faint', t('acc_hub_more', { n: leftOut })),
      ),
    h(
      'span.app-hub-card-foot',
      budgetText(tender.budget),
      h('span.ns-faint', joined(proposalCount(tender.proposal_count), dueLine(tender.deadline))),
    ),
  );
}
