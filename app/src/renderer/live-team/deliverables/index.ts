// Offers the deliverables as a view of the page, and loads the code that draws this view on first use.
import { $ } from '../../shared/element.ts';
import { h } from '../../shared/h.ts';
import { late } from '../../shared/late.ts';
import { facesChanged } from '../card-parts/faces.ts';
import { offerView } from '../chrome/views.ts';
import { t } from '../words/words.ts';

export function offerDeliverables() {
  const section = h('section', { id: 'out', hidden: true, 'aria-label': t('v_out') });
  $('loading').before(section);
  const grid = late(
    () => import('./grid.ts'),
    ({ outBuild }) => outBuild(section),
  );
  const paint = () => void (section.hidden || grid.useIfRequested(({ outPaint }) => outPaint()));
  facesChanged.add(paint);
  offerView('out', {
    show() {
      section.hidden = false;
      void grid.open(({ outLoad }) => void outLoad());
    },
    hide: () => void (section.hidden = true),
    layout: paint,
    refit: paint,
    zoom() {},
    focusFirst: () => section.querySelector<HTMLElement>('.out-tile')?.focus(),
    reveal() {},
    anchorOf: () => undefined,
    focusCard() {},
  });
}
