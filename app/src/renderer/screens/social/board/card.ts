import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { badge, fill, h } from '../../host/index.ts';
import { businessDot, formatSeconds, icon, networkTile } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import type { Item } from '../records.ts';
import { named, t } from '../words.ts';
import { cardStatus } from './card-facts.ts';

const MOST_NETWORKS = 5;

/** The card of an item, which opens its review. Redrawn only when something on it has changed. */
export function itemCard(hub: Hub, { id }: Item): LiveRow<Item> {
  const row = h('button.hub-card', { type: 'button', onclick: () => hub.openItem(id) });
  const when = whenDifferent();
  const update = (item: Item) =>
    when([item, hub.businessOf(item.business)], () => fill(row, cover(hub, item), lines(hub, item)));
  return { row, update };
}

function cover({ ctx }: Hub, { cover, kind }: Item) {
  if (!cover) return null;
  const length = cover.seconds > 0 && formatSeconds(Math.floor(cover.seconds));
  return h(
    'span.hub-cover',
    cover.poster
      ? h('img', { src: ctx.media(cover.poster), alt: '', loading: 'lazy' })
      : icon(kind === 'video' ? 'play' : 'image', 20),
    length && h('span.hub-length', { dir: 'ltr' }, length),
    h('span.hub-version', t('version', { n: cover.number })),
  );
}

function lines(hub: Hub, item: Item) {
  const { label, color } = hub.businessOf(item.business);
  const standing = cardStatus(item);
  const holder = named('holder', item.holder, '');
  return h(
    'span.hub-card-lines',
    h('span.hub-card-title.ns-lines', { dir: 'auto' }, item.title),
    h('span.hub-card-business', businessDot(color), h('bdi', label)),
    h(
      'span.hub-card-foot',
      item.platforms.slice(0, MOST_NETWORKS).map((network) => networkTile(network, { size: 16 })),
      standing?.tone === 'rating' && starsOf(item.rating),
      standing && standing.tone !== 'rating' && badge(standing.text, standing.tone || ''),
    ),
    holder && h('span.ns-faint', holder),
  );
}

const starsOf = (rating: number) =>
  h(
    'span.hub-stars',
    { role: 'img', ariaLabel: t('details.ratingValue', { n: rating }) },
    '★'.repeat(rating),
  );
