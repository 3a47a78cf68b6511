// The four tabs of the open app. Each is built when it is first selected.
import { fill, h } from '../host/index.ts';
import { note, type MakingContext } from '../kits/making/index.ts';
import type { Mode } from './composer.ts';
import { conversation } from './conversation.ts';
import { filesTab } from './files-tab.ts';
import type { OpenApp, Style, TabView } from './open-app.ts';
import { publishTab } from './publish-tab.ts';
import { appRoutes } from './routes.ts';
import { noVersions, versionsTab } from './versions-tab.ts';
import { t } from './words.ts';

export type TabKey = 'chat' | 'files' | 'versions' | 'publish';

interface Around {
  mode: Mode;
  onMode(mode: Mode): void;
  style(): Style | undefined;
  onMade(app: OpenApp): void;
}

export type AppViews = ReturnType<typeof appViews>;

export function appViews(ctx: MakingContext, id: string, isNew: boolean, around: Around) {
  let hasLeft = false;
  let current: TabKey = 'chat';
  const app: OpenApp = {
    id,
    isNew,
    routes: appRoutes(ctx, id),
    isOpen: () => ctx.alive && !hasLeft,
    isBuilding: false,
  };

  const chat = conversation(ctx, app, { ...around, onMade: () => around.onMade(app), onBuild });
  const makers = {
    chat: () => chat,
    files: () => filesTab(ctx, app),
    versions: () => versionsTab(ctx, app, { onRestored: chat.replace }),
    publish: () => publishTab(ctx, app),
  };
  const views = new Map<TabKey, TabView>();
  const beforeFirstBuild = h('.studio-panel', { hidden: true });
  const node = h('.studio-body', beforeFirstBuild);

  function show(tab: TabKey) {
    current = tab;
    const isTooEarly = app.isNew && tab !== 'chat';
    if (isTooEarly) fill(beforeFirstBuild, tab === 'versions' ? noVersions() : note(t('w:code.createFirst')));
    beforeFirstBuild.hidden = !isTooEarly;
    for (const [key, { node }] of views) {
      // the other tabs are hidden, not removed, or the browser would lay out a large file anew each time its tab opens
      node.inert = key !== tab || isTooEarly;
      node.classList.toggle('studio-aside', node.inert);
    }
    if (isTooEarly) return;
    const view = views.get(tab);
    if (view) return void view.refresh();
    const made = makers[tab]();
    made.node.classList.add('studio-panel');
    views.set(tab, made);
    node.append(made.node);
  }

  function onBuild() {
    for (const view of views.values()) view.onBuild?.();
    if (!app.isBuilding && current === 'files') show(current);
  }

  return {
    app,
    node,
    show,
    focus: chat.focus,
    leave() {
      hasLeft = true;
      chat.leave();
    },
  };
}
