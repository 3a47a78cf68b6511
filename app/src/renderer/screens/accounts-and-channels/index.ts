// All outside connections of the business, one tab for each kind, and which agents may use each.
import './accounts-and-channels.css';
import { busyButton } from '../../controls/busy-button.ts';
import { h, openAddress, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { tabs } from '../kits/account/index.ts';
import { appsTab, type AppsPane } from './apps.ts';
import { connectorsTab } from './connectors.ts';
import { driveTab } from './drive.ts';
import { facebookTab } from './facebook.ts';
import { openSharedLists, tabGround, type Tab, type TabPane } from './frame.ts';
import { mailboxesTab } from './mailboxes.ts';
import { sharingTab } from './sharing.ts';
import { socialTab } from './social.ts';
import { whatsAppTab } from './whatsapp.ts';
import { t } from './words.ts';

export { words } from './words.ts';

/** These tabs are read again when selected, because another tab may have changed who has access. */
const SHOW_ACCESS = ['mail', 'sharing'];

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  const shared = openSharedLists(ctx);
  const awaited = {};
  const panes = new Map<string, TabPane>();
  const grounds = new Set<Tab>();

  const kinds: Record<string, [label: string, build: (tab: Tab) => TabPane]> = {
    whatsapp: [t('acc_channels_tab_whatsapp'), whatsAppTab],
    mail: [t('mailboxCard.title'), mailboxesTab],
    social: [t('acc_channels_tab_social'), socialTab],
    drive: ['Google Drive', driveTab],
    apps: [t('apps'), appsTab],
    facebook: ['Facebook / Meta', facebookTab],
    connectors: [t('acc_channels_tab_connectors'), (tab) => connectorsTab(tab, connectInApps)],
    sharing: [t('acc_channels_tab_sharing'), sharingTab],
  };

  async function connectInApps(slug: string, name: string) {
    bar.select('apps');
    await (panes.get('apps') as AppsPane).connectSlug(slug, name);
  }

  const seen = new Set<string>();
  const bar = tabs(
    Object.entries(kinds).map(([id, [label, build]]) => ({
      id,
      label,
      paint(panel: HTMLElement) {
        const tab = tabGround(ctx, shared, awaited, () => panes.get(id)?.load());
        const pane = build(tab);
        panes.set(id, pane);
        grounds.add(tab);
        panel.append(tab.wait.node, h('.ns-stack', pane.node, tab.line));
      },
    })),
    ({ id }) => {
      if (SHOW_ACCESS.includes(id) && seen.has(id)) void panes.get(id)?.load();
      seen.add(id);
    },
  );

  const manage = busyButton('ghost', t('connectionManager.openManager'), () =>
    openAddress('/connections/manage'),
  );
  const about = h('p.muted.ns-grow.conn-intro', t('connectionsPage.subtitle'));
  const intro = h('.ns-row', about, h('.ns-end', manage));
  root.append(h('.ns-page.conn', intro, bar.node));
  return {
    async refresh() {
      shared.forget();
      for (const { clear } of grounds) clear();
      await Promise.all([...panes.values()].map((pane) => pane.load()));
    },
    placeOf: () =>
      [kinds[bar.current()]?.[0], panes.get(bar.current())?.place?.()].filter(Boolean).join(' › '),
  };
}
