// The App Gallery: the platform's public apps, to open, to share, and to "remix" (copy for the owner).
import './gallery.css';
import { formatNumber } from '../../words/figures.ts';
import { h, searchInput, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { appList } from './app-list.ts';
import { appPage, type AppPage } from './app-page.ts';
import type { PublicApp } from './public-apps.ts';
import { remixing } from './remixing.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  let page: AppPage | undefined;

  const countLine = h('span.gallery-count.ns-faint');
  const home = h('button.gallery-home', { type: 'button', onclick: showList }, t('title'));
  const search = searchInput(t('search'));
  const list = appList(ctx, { onCount: showCount, onPick: showPage });
  search.oninput = () => list.search(search.value);

  const remixes = remixing(ctx, {
    onCount(app, count) {
      const shown = page?.app();
      if (shown?.id === app.id) shown.remix_count = count;
      list.setRemixCount(app.id, count);
    },
    onChange(app, trouble) {
      const isOnShow = !ctx.signal.aborted && page?.app()?.id === app.id;
      page?.showRemix(isOnShow ? trouble : undefined);
      if (trouble && !isOnShow) ctx.toastFailure(trouble.failure, trouble.text);
    },
  });

  function showCount(count: number) {
    countLine.textContent = t(count === 1 ? 'count_one' : 'count_other', { count: formatNumber(count) });
  }

  function showPage(app: PublicApp) {
    turnTo(appPage(ctx, app, remixes, showList));
    page?.focus();
  }

  function showList() {
    const left = page?.app();
    turnTo(undefined);
    home.focus();
    if (left) list.focusCard(left.id);
  }

  function turnTo(next: AppPage | undefined) {
    page?.node.remove();
    page = next;
    if (page) list.node.after(page.node);
    search.hidden = list.node.hidden = !!page;
    root.scrollTop = 0;
  }

  root.append(
    h('.ns-page.wide.gallery', h('.gallery-head', h('div', h('h2', home), countLine), search), list.node),
  );
  return {
    refresh: () => Promise.all([list.reload(), !remixes.isRunning() && page?.reload()]),
    placeOf() {
      const app = page?.app();
      return app ? t('place_app', { name: app.name }) : t('title');
    },
  };
}
