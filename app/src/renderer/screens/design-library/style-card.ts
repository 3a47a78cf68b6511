// The card of a style: a small preview in its colours, and a button that starts an app with it.
import { h } from '../host/index.ts';
import { button } from '../kits/making/index.ts';
import { drawnColors, type DesignStyle } from './styles.ts';
import { categoryName, t } from './words.ts';

export function styleCard(style: DesignStyle, start: () => unknown): HTMLElement {
  const category = categoryName(style.category);
  const begin = button(t('w:designLibrary.startWithStyle'), start, {
    kind: 'plain',
    icon: 'sparkle',
    small: true,
  });
  return h(
    'li.ns-card.design-card',
    { dataset: { style: style.id } },
    preview(style, category),
    h('.ns-row', h('span', { 'aria-hidden': 'true' }, style.emoji), h('span.ns-badge', category)),
    h('h3', { dir: 'auto', 'data-row-name': '' }, style.name),
    h('p.muted', { dir: 'auto' }, style.description || t('w:designLibrary.descriptionFallback')),
    h('.ns-row.design-start', begin, h('span.ns-faint', t('w:designLibrary.generatorReady'))),
  );
}

function preview({ name, palette }: DesignStyle, category: string) {
  const colors = Object.entries(drawnColors(palette)).map(([part, color]) => [`--style-${part}`, color]);
  return h(
    '.design-preview',
    { dir: 'ltr', 'aria-hidden': 'true', style: Object.fromEntries(colors) },
    h('span.design-spot'),
    h('span.design-spot'),
    h('small', category),
    h('b', name),
    h('span.design-bar'),
    h('span.design-bar'),
  );
}
