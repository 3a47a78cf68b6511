// The App Hub: owners post tenders for apps that they want built, others send proposals, and the owner chooses one.
import './app-hub.css';
import { h, type LoadedView, type MountedScreen, type ScreenContext } from '../host/index.ts';
import { tabs } from '../kits/account/index.ts';
import { browseSection } from './browse.ts';
import type { Hub, Section } from './hub.ts';
import { mineSection, proposalsSection } from './own-lists.ts';
import { hubRoutes } from './routes.ts';
import { tenderForm } from './tender-form.ts';
import { openTenderSheet } from './tender-sheet.ts';
import { t } from './words.ts';

export { words } from './words.ts';

export function mount(root: HTMLElement, ctx: ScreenContext): MountedScreen {
  /** The lists of the tabs opened so far. */
  const lists = new Map<string, LoadedView>();
  const browseLabel = new Text(t('acc_hub_tab_browse'));
  let isNew = false;

  const hub: Hub = {
    ctx,
    routes: hubRoutes(ctx),
    goTo(section) {
      if (ctx.signal.aborted) return;
      sections.select(section);
      root.querySelector<HTMLElement>(`[data-tab="${section}"]`)?.focus();
    },
    openTender: (tender) => openTenderSheet(hub, root, tender),
    changed() {
      for (const key of ['mine', 'proposals']) ctx.forget(key);
      void refresh();
    },
  };

  const refresh = () => Promise.all([...lists.values()].map((list) => list.reload()));

  function showCount(count: number) {
    browseLabel.data = t('acc_hub_tab_browse') + (count ? ` (${count})` : '');
  }

  const listTab = (id: Section, label: Node | string, make: () => LoadedView) => ({
    id,
    label,
    paint(panel: HTMLElement) {
      const list = make();
      lists.set(id, list);
      isNew = true;
      panel.append(list.node);
    },
  });

  /** Reloads the owner's tenders or proposals at each return to their tab: others may have sent or chosen proposals. */
  function onSelect({ id }: { id: string }) {
    if (!isNew && id !== 'browse') void lists.get(id)?.reload();
    isNew = false;
  }

  const sections = tabs(
    [
      listTab('browse', browseLabel, () => browseSection(hub, showCount)),
      { id: 'create', label: t('acc_hub_tab_create'), paint: (panel) => panel.append(tenderForm(hub)) },
      listTab('mine', t('acc_hub_tab_mine'), () => mineSection(hub)),
      listTab('proposals', t('acc_hub_tab_proposals'), () => proposalsSection(hub)),
    ],
    onSelect,
  );
  root.append(h('.ns-page.app-hub', sections.node));
  return { refresh, placeOf: sections.current };
}
