// The page of one app. At first it shows what the list of apps says about the app, then the platform's latest data.
import { backButton } from '../../controls/back-button.ts';
import { button } from '../../shared/element.ts';
import { copyText } from '../../shared/copy-text.ts';
import { emptyNote, h, loadedView, type ScreenContext } from '../host/index.ts';
import { categoryOf, logo, openButton, remixCount, screenshot, summaryOf } from './parts.ts';
import { shareLink, type PublicApp } from './public-apps.ts';
import type { Remixing, RemixTrouble } from './remixing.ts';
import { findApp } from './routes.ts';
import { t } from './words.ts';

export type AppPage = ReturnType<typeof appPage>;

export function appPage(ctx: ScreenContext, listed: PublicApp, remixing: Remixing, goBack: () => void) {
  let app: PublicApp | undefined = listed;
  let trouble: RemixTrouble | undefined;

  const back = backButton(t('back'), goBack);
  const remixButton = button('', '', remix);
  const count = h('p.ns-faint');
  const alert = h('p.gallery-trouble', { role: 'alert' });
  let content = contentOf(listed);

  const view = loadedView(ctx, {
    load: () => findApp(ctx, listed.slug),
    waiting: content,
    failed: t('app_error'),
    paint(found) {
      const isSame = JSON.stringify(found) === JSON.stringify(app);
      app = found;
      if (!isSame) content = found ? contentOf(found) : emptyNote(t('not_found_title'), t('not_found_text'));
      return content;
    },
  });

  function contentOf(shown: PublicApp): HTMLElement {
    paintRemix();
    return h(
      '.gallery-page',
      screenshot(ctx, shown, 'shot'),
      h(
        '.ns-stack',
        h(
          '.gallery-who',
          logo(ctx, shown),
          h('div', h('h2', h('bdi', shown.name)), h('p.muted', categoryOf(shown))),
        ),
        summaryOf(shown),
        h(
          '.gallery-actions',
          openButton(shown, 'primary'),
          shown.remixable && remixButton,
          button('', t('share_copy'), () => copyLink(shown)),
        ),
        alert,
        h('div', count, h('p.ns-faint', t('built_with'))),
      ),
    );
  }

  function paintRemix() {
    const isRunning = remixing.isRunning();
    remixButton.ariaBusy = isRunning ? 'true' : null;
    remixButton.textContent = t(
      trouble?.madeId ? 'open_editor' : isRunning ? 'gallery.remix.working' : 'gallery.remix.action',
    );
    count.textContent = app ? remixCount(app) : '';
    alert.textContent = trouble?.text ?? '';
    alert.hidden = !trouble;
  }

  function remix() {
    if (app) void (trouble?.madeId ? remixing.openEditor(app, trouble.madeId) : remixing.remix(app));
  }

  async function copyLink(shown: PublicApp) {
    const isCopied = await copyText(shareLink(shown, ctx.webBase));
    ctx.toast(t(isCopied ? 'share_copied' : 'copy_failed'), isCopied ? 'ok' : 'error');
  }

  return {
    node: h('.ns-stack', back, view.node),
    focus: () => back.focus({ preventScroll: true }),
    reload: view.reload,
    /** The shown app. Undefined if the platform says that the app is gone. */
    app: () => app,
    showRemix(now?: RemixTrouble) {
      trouble = now;
      paintRemix();
    },
  };
}
