import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { pluginsCatalog, type CatalogEntry, type EntryStatus } from '../../../shared/plugins-catalog.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { destinations } from '../../ground/layout/index.ts';
import { t } from './words.ts';

const glyphs = {
  mail: 'mail',
  files: 'file',
  productivity: 'clock',
  sales: 'person',
  payments: 'chart',
  developer: 'grid',
  other: 'plug',
  builtin: 'grid',
};

const tags = {
  builtin: ['plugins_builtin', ''],
  attention: ['plugins_attention', 'warn'],
  saved: ['plugins_saved', 'good'],
  available: ['connect', ''],
  unavailable: ['plugins_unavailable_short', ''],
} as const;

const capabilities = { build_system: 'btn-build-system', create_image: 'btn-create-image' } as const;

export const entryName = ({ labelKey, label, provider }: CatalogEntry) =>
  labelKey ? t(labelKey) : label || provider;

export const categoryName = (entry: CatalogEntry) => t(`plugins_${pluginsCatalog.category(entry)}`);

export function showStatus(tag: HTMLElement, status: EntryStatus) {
  const [word, tone] = tags[status];
  tag.className = `state-tag ${tone}`;
  localize(tag, () => t(word));
}

/**
 * Shows or hides a card. A card that was shown before is hidden by `aria-hidden` and CSS, which keep its layout for the
 * next time.
 */
export function showCard(card: Element, isShown: boolean) {
  if (isShown) card.removeAttribute('hidden');
  if (isShown === Boolean(card.ariaHidden)) card.ariaHidden = isShown ? null : 'true';
}

/** Makes the card of a service, which is hidden until `showCard` is called. */
export function pluginCard(
  entry: CatalogEntry,
  showDetails: (entry: CatalogEntry) => unknown,
): LiveRow<CatalogEntry> {
  const { builtin } = entry;
  const [name, tag] = [h('bdi'), h('span')];
  const open = button(
    '',
    () => t(builtin ? 'open' : 'details'),
    () => (builtin ? destinations.go(capabilities[builtin]) : showDetails(entry)),
  );
  const row = h(
    'li.plugin-card',
    { hidden: true },
    iconEl(builtin === 'create_image' ? 'image' : glyphs[pluginsCatalog.category(entry)], 24),
    h(
      '.meta',
      h('h3.name', name),
      h('span.sub', () => categoryName(entry)),
    ),
    h('.plugin-foot', tag, open),
  );
  row.ariaLabelledByElements = [name];

  function update(latest: CatalogEntry) {
    entry = latest;
    localize(name, () => entryName(entry));
    showStatus(tag, (row.dataset.status = pluginsCatalog.status(entry)));
  }
  update(entry);
  return { row, update };
}
