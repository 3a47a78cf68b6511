// Creates the parts of the Core. Each part can use only those created before it. All events go through `news`.
import { appInfo } from '../../shared/app-info.ts';
import type { ScreenContext } from '../host/index.ts';
import { openApprovals } from './approvals.ts';
import { openBoard } from './board/index.ts';
import { openMission } from './board/mission.ts';
import { openConversation } from './conversation/index.ts';
import { pastConversations } from './conversation/past-conversations.ts';
import { pinnedApprovals } from './conversation/pinned-approvals.ts';
import { openThread } from './conversation/thread.ts';
import { workMode } from './conversation/work-mode.ts';
import { findManager } from './manager.ts';
import type { CoreNews } from './news.ts';
import { openLargeView } from './large-view/index.ts';
import { siteAddresses } from './results/addresses.ts';
import { pagePictures } from './results/page-pictures.ts';
import { openProducts } from './results/products.ts';
import { smallViews } from './results/small-view.ts';
import { coreCalls } from './routes.ts';
import { systemCalls } from './system-map/calls.ts';
import { phoneCalls } from './system-map/phone-dialog.ts';
import type { BusinessSystem } from './system-map/system.ts';
import { openSystems } from './system-map/systems.ts';
import { systemViews } from './system-map/views.ts';
import { openTeam } from './team.ts';
import { openVoice } from './voice/index.ts';

export function openParts(ctx: ScreenContext, root: HTMLElement, stage: HTMLElement, news: CoreNews) {
  const calls = coreCalls(ctx);
  const ownCalls = systemCalls(ctx);
  const site = siteAddresses({ origin: ctx.webBase });
  void appInfo().then(({ second_site_domain }) => site.alsoAt(second_site_domain));

  const manager = findManager(calls);
  const thread = openThread(news);
  const voice = openVoice({ ctx, calls, thread, manager: manager.now }, news);
  const approvals = openApprovals(ctx, calls, news);
  const team = openTeam(ctx, calls, news);
  const mission = openMission(ctx, calls, team, site, news);
  const conversation = openConversation(
    { ctx, calls, thread, team, approvals, voice, manager, work: mission },
    news,
  );
  const records = new Map<string, BusinessSystem>();
  const products = openProducts(site, records);
  const systems = openSystems(
    { ctx, calls, systemCalls: ownCalls, mission, products, thread, records },
    news,
  );
  const phone = phoneCalls(ctx, ownCalls, systems);
  const pages = pagePictures(ctx, root, products, news);
  const views = smallViews({ ctx, products, pages, ofSystem: systemViews(ctx, site, phone) }, news);
  const shared = { ctx, stage, mission, team, approvals, products, views, systems };
  const board = openBoard({ ...shared, plans: conversation.plans }, news);
  const largeView = openLargeView(
    {
      ...shared,
      calls,
      board,
      pages,
      phone,
      systemCalls: ownCalls,
      manager: manager.now,
      conversation: conversation.id,
    },
    news,
  );
  const mode = workMode(ctx, calls, news.changed.tell);
  const pinned = pinnedApprovals(approvals, team.nameOf, () => ({
    isOnBoard: board.shows,
    runs: mission.runs(),
    requestAt: thread.requestAt(),
    workMode: mode.mode(),
    isLogEmpty: !thread.rows().length,
  }));
  const past = pastConversations(ctx, calls, manager.found, {
    current: conversation.id,
    open: conversation.reopen,
  });

  return {
    calls,
    manager,
    thread,
    voice,
    approvals,
    team,
    mission,
    conversation,
    systems,
    board,
    largeView,
    mode,
    pinned,
    past,
  };
}
