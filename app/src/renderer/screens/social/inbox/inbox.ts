// The inbox: comments, private messages, and automatic replies.
import './inbox.css';
import { tabBar } from '../../../controls/tabs.ts';
import { fill, h, partOf, type ScreenContext } from '../../host/index.ts';
import type { Hub, HubView } from '../hub.ts';
import { t } from '../words.ts';
import { autoTab } from './auto/auto.ts';
import { commentsTab } from './comments.ts';
import { messagesTab } from './messages.ts';

/** The tabs in the order in which they are shown. */
const tabs = { comments: commentsTab, messages: messagesTab, auto: autoTab };
type TabName = keyof typeof tabs;

export function inboxView(ctx: ScreenContext, hub: Hub): HubView {
  let open: { view: HubView; leave(): void } | undefined;
  const panel = h('.hub-inbox-panel', { role: 'tabpanel' });
  const strip = tabBar(
    (Object.keys(tabs) as TabName[]).map((id) => ({ id, label: t(`inbox.tabs.${id}`) })),
    ({ id }) => {
      open?.leave();
      const part = partOf(ctx);
      open = { view: tabs[id](part.ctx, hub), leave: part.leave };
      fill(panel, open.view.node);
    },
  );
  strip.node.ariaLabel = t('views.inbox');
  strip.select('comments');

  return {
    node: h('.ns-stack', strip.node, panel),
    update: () => open?.view.update?.(),
    refresh: () => open?.view.refresh?.(),
    openTab: (tab) => strip.current() !== tab && strip.select(tab),
  };
}
