// The gallery in the large view: a tile for each result, and the choice of a group.
import { rowsById } from '../../../shared/rows-by-id.ts';
import { emptyNote, h, setText, skeletons } from '../../host/index.ts';
import type { Product, Products } from '../results/products.ts';
import type { SmallViews } from '../results/small-view.ts';
import { t } from '../words.ts';
import { fillWhenDifferent } from './fill-when-different.ts';
import { backButton, type Filling, type Frame } from './frame.ts';
import { GROUPS, groupOf, type Gallery, type Group } from './gallery.ts';
import type { LargeView } from './open-view.ts';

interface Parts {
  products: Products;
  views: SmallViews;
}

export function galleryView(
  { products, views }: Parts,
  gallery: Gallery,
  own: LargeView & { of: 'gallery' },
  frame: Frame,
): Filling {
  const { head, picks, view } = frame;
  const note = h('div');
  const sections = GROUPS.map((group) => {
    const count = h('small');
    const grid = h('div.core-made-grid');
    const node = h('section', { hidden: true }, h('h3', t(`g_${group}`), ' ', count), grid);
    return { group, node, count, rows: rowsById<Product & { id: string }>(grid, drawTile) };
  });
  view.replaceChildren(
    h(
      'div.core-gallery',
      note,
      sections.map(({ node }) => node),
    ),
  );

  /** Called once for each result. `update` shows later changes. */
  function drawTile(product: Product) {
    const picture = h('div.core-media', views.make(product));
    const name = h('strong', { dir: 'auto' }, products.titleOf(product));
    const by = h('small', { dir: 'auto' }, product.by ?? '');
    const row = h('button.core-made', { type: 'button' }, picture, h('span', name, by));
    const update = (next: Product) => {
      row.dataset.state = next.isLive ? 'working' : 'done';
      const title = products.titleOf(next);
      setText(name, title);
    };
    row.onclick = () => frame.open({ of: 'product', product, back: own }, picture);
    update(product);
    return { row, update };
  }

  function paint() {
    const made = gallery.all();
    const groups = GROUPS.filter((group) => made.some((product) => groupOf(product) === group));
    if (own.group && !groups.includes(own.group)) own.group = undefined;
    const line = gallery.isBusy() ? t('gathering') : String(made.length);
    fillWhenDifferent(head, [line, frame.backWord()], () => [
      backButton(frame),
      h('div.core-who', h('strong', t('gallery')), h('small', { role: 'status' }, line)),
    ]);
    paintGroups(groups, made);
    for (const { group, node, count, rows } of sections) {
      const ofGroup = made.filter((product) => groupOf(product) === group);
      node.hidden = !ofGroup.length || (own.group !== undefined && own.group !== group);
      setText(count, String(ofGroup.length));
      rows.show(ofGroup.map((product) => ({ ...product, id: product.url })));
    }
    const state = made.length ? 'full' : gallery.isBusy() ? 'waiting' : 'empty';
    fillWhenDifferent(note, state, () => {
      if (state === 'full') return null;
      return state === 'waiting' ? skeletons(8) : emptyNote(t('gallery'), t('galleryEmpty'));
    });
  }

  function paintGroups(groups: Group[], made: Product[]) {
    const counts = groups.map((group) => made.filter((product) => groupOf(product) === group).length);
    const choice = (group: Group | undefined, count: number) =>
      h(
        'button.ghost',
        {
          type: 'button',
          ariaPressed: String(own.group === group),
          onclick() {
            own.group = group;
            frame.repaint();
            view.scrollTop = 0;
          },
        },
        t(group ? `g_${group}` : 'g_all'),
        ' ',
        h('small', [count]),
      );
    fillWhenDifferent(picks, [groups, counts, own.group], () =>
      groups.length > 1
        ? [choice(undefined, made.length), ...groups.map((group, at) => choice(group, counts[at]!))]
        : null,
    );
  }

  return { paint };
}
