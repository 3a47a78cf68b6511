// Parts that an app's card and its page share.
import { button } from '../../shared/element.ts';
import { formatNumber } from '../../words/figures.ts';
import { h, openAddress, type ScreenContext } from '../host/index.ts';
import type { PublicApp } from './public-apps.ts';
import { logoPath, screenshotPath } from './routes.ts';
import { t } from './words.ts';

export function screenshot({ media }: ScreenContext, app: PublicApp, size: 'thumb' | 'shot'): HTMLElement {
  const missing = () =>
    h(
      'span.gallery-shot.missing',
      h('strong', t(`${size}_placeholder`)),
      h('span.ns-faint', t(`${size}_hint`)),
    );
  if (!app.thumbnail) return missing();
  return picture('gallery-shot', media(screenshotPath(app)), t('preview_alt', { name: app.name }), missing);
}

export function logo({ media }: ScreenContext, app: PublicApp): HTMLElement {
  const mark = () => h('span.gallery-logo', { ariaHidden: 'true' }, 'Z');
  return app.logo ? picture('gallery-logo', media(logoPath(app)), '', mark) : mark();
}

function picture(className: string, src: string, alt: string, otherwise: () => HTMLElement) {
  const image = h('img', { class: className, loading: 'lazy', draggable: 'false', alt, src });
  image.onerror = () => image.replaceWith(otherwise());
  return image;
}

export const categoryOf = (app: PublicApp) => app.gallery_category || t('public_app');

export const summaryOf = (app: PublicApp, look = '') =>
  h(
    'p.gallery-summary',
    { class: look, dir: 'auto' },
    app.gallery_summary || app.tagline || app.description || t('fallback_description'),
  );

export const remixCount = ({ remix_count: count }: PublicApp) =>
  t(count === 1 ? 'gallery.remix.count_one' : 'gallery.remix.count', { count: formatNumber(count) });

export function openButton({ address }: PublicApp, look: string) {
  const open = button(look, t('open_app'), () => openAddress(address));
  open.disabled = !address;
  return open;
}
