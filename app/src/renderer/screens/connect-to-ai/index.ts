// How outside AI clients reach the account: create a token for one, and revoke existing tokens.
import './connect-to-ai.css';
import { busyButton } from '../../controls/busy-button.ts';
import { h, openAddress, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { readOwnedApps, tabs, type Named } from '../kits/account/index.ts';
import { callLog } from './activity.ts';
import { tokenList } from './connections.ts';
import { newToken } from './new-token.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  let apps: Named[] = [];
  const appName = (id: string) => apps.find((app) => app.id === id)?.name ?? id;
  const tokens = tokenList(ctx, appName);
  const calls = callLog(ctx, appName);
  const form = newToken(ctx, tokens.reload);

  function showApps(owned: Named[]) {
    apps = owned;
    form.offerApps(owned);
    tokens.repaint();
    calls.repaint();
  }

  async function loadApps() {
    try {
      await ctx.cached('apps', () => readOwnedApps(ctx), showApps);
    } catch {
      if (!ctx.signal.aborted) form.appsFailed(loadApps);
    }
  }

  const docs = busyButton('ghost', t('mcp.docs'), () => openAddress('/api/mcp/docs'));
  const intro = h(
    '.ns-row',
    h('.ns-grow', h('p.ns-faint', t('mcp.eyebrow')), h('h2', t('mcp.title')), h('p.muted', t('mcp.intro'))),
    docs,
  );
  const frame = tabs(
    [
      { id: 'connect', label: t('mcp.create.title'), node: form.node },
      { id: 'connections', label: t('mcp.tokens.title'), node: tokens.node },
      { id: 'activity', label: t('mcp.audit.title'), node: calls.node },
    ].map((tab) => ({ ...tab, paint: (panel: HTMLElement) => panel.append(tab.node) })),
    // reload the selected list: outside clients may have made calls meanwhile
    ({ id }) => void (id === 'connections' ? tokens : id === 'activity' ? calls : undefined)?.reload(),
  );
  root.append(h('.ns-page.mcp', intro, frame.node));
  void loadApps();
  return {
    refresh: () => {
      ctx.forget('apps');
      return Promise.all([loadApps(), tokens.reload(), calls.reload()]);
    },
  };
}
