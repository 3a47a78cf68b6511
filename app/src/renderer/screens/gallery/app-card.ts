import { button } from '../../shared/element.ts';
import { joined } from '../../words/figures.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { h, type ScreenContext } from '../host/index.ts';
import { categoryOf, logo, openButton, remixCount, screenshot, summaryOf } from './parts.ts';
import { timeSince, type PublicApp } from './public-apps.ts';
import { t } from './words.ts';

export function appCard(ctx: ScreenContext, app: PublicApp, showPage: () => void): HTMLElement {
  return h(
    'li.ns-card.gallery-card',
    { dataset: { app: app.id } },
    h(
      'button.gallery-cover',
      { type: 'button', ariaLabel: app.name || t('details'), onclick: showPage },
      screenshot(ctx, app, 'thumb'),
    ),
    h(
      '.gallery-who',
      logo(ctx, app),
      h(
        '.meta',
        h('span.name', { dir: 'auto', dataset: { tip: app.name, rowName: '' } }, app.name),
        h('span.sub', joined(inOwnDirection(categoryOf(app)), updated(app))),
      ),
    ),
    summaryOf(app, 'ns-lines'),
    h(
      '.gallery-card-foot',
      h('span.ns-faint', app.remix_count > 0 && remixCount(app)),
      button('ghost', t('details'), showPage),
      openButton(app, ''),
    ),
  );
}

function updated({ updated_date }: PublicApp) {
  const since = timeSince(updated_date);
  if (!since) return '';
  const { unit, count } = since;
  if (!count) return t('myApps.justNow');
  return t(count === 1 ? `myApps.${unit}Ago_one` : `myApps.${unit}Ago`, { count });
}
