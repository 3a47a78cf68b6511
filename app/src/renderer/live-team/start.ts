// Connects the parts of the live team's page and starts the page.
//
// The path of a command: the owner writes it in the box beside an agent's card (`writing/command-box.ts`), in the one
// for several agents at once (`group-send/`) or in the one for the keyboard alone (`writing/quick-dispatch.ts`).
// `runs/team-messages.ts` in the main process sends an agent's messages one after the other, whatever page or business
// is open by then. `missions/missions.ts` follows the command until its answer is there. `board.ts` announces what has
// changed, and the view on screen paints it. `live-model/` and `missions/` import no view: each view registers in
// `chrome/views.ts`, and each box that opens over a view in `chrome/layers.ts`.
// A hidden page makes no calls. On the platform's site there is no main process: the page sends by itself, and only
// there loads `conversation/`.
//
// The page has no `qv2`, by which other pages call the main process. It calls the platform through
// `page/platform-access.ts`, with a `lane` for calls that last minutes. Use `makeSheet` for a dialog and
// `makeWritingBox` for a place to write to an agent. `unsentTexts` keeps the unsent text of any other form, and
// `sendingText` wraps the call that sends it.
import './live-team.css';
import { $ } from '../shared/element.ts';
import { h } from '../shared/h.ts';
import { startClickGuard } from '../shared/presses.ts';
import { startDateFields } from '../controls/date-fields.ts';
import { startRowNames } from '../controls/named-rows.ts';
import { buildHeader } from './chrome/header.ts';
import { joinLayers, closeTopLayer, leaveLayers } from './chrome/layers.ts';
import { bindKeys } from './chrome/keys.ts';
import { buildToolbar, toolbarActs, updateCounts } from './chrome/toolbar.ts';
import {
  currentView,
  initialView,
  offerView,
  setView,
  shownView,
  viewChanged,
  viewLeaving,
} from './chrome/views.ts';
import { buildZoom, lastUserMove, showPercent, userMoved, zoomBy } from './chrome/zoom.ts';
import { buildCardMenu } from './card-menu/index.ts';
import { facesChanged } from './card-parts/faces.ts';
import { hasNews } from './card-parts/status-line.ts';
import { offerConversation } from './conversation/index.ts';
import { offerDeliverables } from './deliverables/index.ts';
import { agentOfItem, desktopCanvas } from './feed/desktop-hook.ts';
import { buildFeed, forgetFeed, wallFeed } from './feed/feed-column.ts';
import type { FeedItem } from './feed/feed-items.ts';
import { bindLifecycle } from './lifecycle.ts';
import { layoutWanted } from './live-model/board.ts';
import { connLoad } from './live-model/agent-connections.ts';
import { listRead, startPolling } from './live-model/polling.ts';
import { agentKey, managerAgent, S } from './live-model/store.ts';
import { removeArrivedTexts } from './live-model/texts-being-sent.ts';
import { loadTeam } from './load.ts';
import { grpToggle } from './group-send/choice.ts';
import { buildGroupSend } from './group-send/index.ts';
import { buildMap } from './map/index.ts';
import { EDGES } from './map/edges.ts';
import { NODES, V } from './map/map-state.ts';
import { dropPulses } from './map/particles.ts';
import { focusKeys, focusSubtree, followMission } from './map/view.ts';
import { offerNewAgents } from './new-agent/index.ts';
import { ico } from './page/icons.ts';
import { missionFinished, syncMissionDels } from './missions/missions.ts';
import { onDataChanged } from './missions/passive.ts';
import { playCommandsWith } from './missions/sending.ts';
import { convLocal, DEMO, desktop, FIXTURE, IS_LOCAL } from './page/environment.ts';
import { Live } from './page/routes.ts';
import { endCallsWithPage, goLogin, HttpError, readyToken } from './page/platform-access.ts';
import { bindWall } from './team-view/by-hand.ts';
import { buildTeamView, LISTED_BELOW, resizeTeamView } from './team-view/index.ts';
import { flashWall } from './team-view/flash.ts';
import { circlesReady, offerTaskCircles } from './task-circles/index.ts';
import { wallFitWindow, wallMoved, wallPainted, wallPercent } from './team-view/team-view.ts';
import { offerWaiting, waitingReady } from './waiting/index.ts';
import { headerPhone, offerWhatsApp, waLoadPhone } from './whatsapp/index.ts';
import { RTL, LANG } from './words/language.ts';
import { loadWords, t } from './words/words.ts';
import { actsWarm } from './writing/common-actions.ts';
import { buildCmd, closeCmd, isCmdOpen, openCmd, positionCmd } from './writing/command-box.ts';
import { canConverse, openManager, showResult } from './writing/conversation.ts';
import { openAgent } from './writing/open-agent.ts';
import { hearOfEarlier } from './writing/sent-earlier.ts';
import { isPalOpen, palBuild, palClose, palOpen } from './writing/quick-dispatch.ts';
import { tellOwner } from './writing/tell-owner.ts';
import { takeDroppedFiles, typeInPanel } from './writing/writing-box.ts';

const demo = DEMO ? import('./demo/demo.ts') : undefined;

/** Brings the agents of a demo scene into sight, if the map is shown. */
const frameScene = (agentId: string) => (shownView() === 'map' ? focusSubtree(agentKey(agentId)) : undefined);

async function boot() {
  endCallsWithPage();
  startClickGuard();
  startRowNames();
  startDateFields();
  await loadWords();
  document.documentElement.lang = LANG;
  document.documentElement.dir = RTL ? 'rtl' : 'ltr';
  $('loadingText').textContent = t('loading');

  offerView('team', buildTeamView());
  const isNarrow = () => innerWidth < LISTED_BELOW;
  const map = buildMap({ open: openAgent, moved: positionCmd, isNarrow });
  offerView('map', map);
  offerDeliverables();
  offerWhatsApp();
  buildHeader({
    phone: headerPhone(),
    replay: () => void demo?.then(({ demoReplay }) => demoReplay(frameScene, dropPulses)),
  });
  if (!desktop) offerConversation();
  offerNewAgents();
  if (canConverse()) toolbarActs.push(managerButton());
  offerTaskCircles();
  offerWaiting();
  buildToolbar({ openPalette: palOpen });
  buildZoom();
  buildFeed(openItem);
  bindViews();
  bindWriting();
  bindKeys({
    togglePalette: () => (isPalOpen() ? palClose() : palOpen()),
    typed: (letter) => typeInPanel(letter) || palOpen(letter),
  });
  bindLifecycle(() => {
    resizeTeamView();
    map.resize();
    positionCmd();
  });
  if (desktop) {
    desktopCanvas(desktop, {
      open: showAgent,
      fit: () => (shownView() === 'team' ? wallFitWindow() : zoomBy(0)),
      lastUserMove: () => lastUserMove,
    });
  }
  if (DEMO) playCommandsWith((await demo!).runDemoMission);
  else if (FIXTURE) playCommandsWith((await import('./demo/replay.ts')).replayFixture);
  if (!FIXTURE && !(await hasToken())) return goLogin();
  void removeArrivedTexts();
  void loadTeam(() => {
    setView(initialView());
    layoutWanted.tell();
    hearOfEarlier();
    startPolling();
    actsWarm();
    waitingReady();
    circlesReady();
    void connLoad();
    void waLoadPhone();
    if (managerAgent() && !convLocal()) Live.manager().catch(() => {}); // updates the manager's knowledge of the team
    void demo?.then(({ demoStart }) => setTimeout(() => demoStart(frameScene), 1100));
  });
}

/**
 * False if the platform refuses to give a token. True after other failures: loading the team then fails too, and offers
 * a retry.
 */
async function hasToken() {
  try {
    return (await readyToken()) !== '';
  } catch (failure) {
    return failure instanceof HttpError && failure.status !== 401;
  }
}

function bindViews() {
  bindWall({
    moved: userMoved,
    open(id, how) {
      if (!DEMO && choosesMore(how.event)) grpToggle(id);
      else openAgent(id, how);
    },
  });
  layoutWanted.add(() => {
    currentView()?.layout();
    updateCounts();
  });
  listRead.add((poll) => {
    if (poll === 'dels') syncMissionDels();
    onDataChanged();
    if (poll === 'agents') actsWarm();
  });
  wallPainted.add(wallFeed);
  facesChanged.add(forgetFeed);
  const tellPercent = () => shownView() === 'team' && showPercent(wallPercent());
  wallMoved.add(tellPercent);
  viewChanged.add(tellPercent);
}

/** A click with Ctrl, Cmd or Shift, or Shift+Space, selects several agents. */
const choosesMore = (event: Event) =>
  event instanceof KeyboardEvent
    ? event.shiftKey && event.key === ' '
    : event instanceof MouseEvent && (event.ctrlKey || event.metaKey || event.shiftKey);

function bindWriting() {
  buildCmd({
    anchorOf: (id) => currentView()?.anchorOf(id),
    focusCard: (id) => currentView()?.focusCard(id),
    reveal: (id) => currentView()?.reveal(id),
    isSheet: () => innerWidth < LISTED_BELOW,
  });
  palBuild();
  joinLayers('palette', { isOpen: isPalOpen, close: palClose, holdsKeys: true });
  joinLayers('command-box', { isOpen: isCmdOpen, close: closeCmd });
  $('scrim').onclick = () => void closeTopLayer();
  takeDroppedFiles($('wallMain'), openCmd);
  buildCardMenu();
  buildGroupSend();
  viewLeaving.add(() => leaveLayers('linking', 'menu', 'command-box'));
  wallMoved.add(positionCmd);
  $('wallMain').addEventListener('scroll', positionCmd, { passive: true });
  missionFinished.add(tellOwner);
}

const managerButton = () =>
  h(
    'button',
    { type: 'button', title: t('mgrHint'), 'aria-label': t('mgr'), onclick: openManager },
    ico('person'),
    h('span.lb', t('mgr')),
  );

function showAgent(id: string) {
  currentView()?.reveal(id);
  flashWall(id);
  if (S.byId.has(id)) openAgent(id);
}

/**
 * Opens an item of the page's own list of what the team does now: a command leads to its conversation, any other item
 * to its agent's work.
 */
function openItem(item: FeedItem) {
  const id = agentOfItem(item);
  if (!id) return;
  currentView()?.reveal(id);
  flashWall(id);
  const { mission } = item;
  if (mission && canConverse() && (mission.convId || convLocal())) showResult(mission);
  else if (hasNews(id)) openAgent(id);
}

/** On a developer's own computer the page's state is available in the console. */
if (IS_LOCAL) {
  const inside = { S, V, NODES, EDGES, followMission, focusKeys };
  const __agentsLive = Object.defineProperty(inside, 'lastUserMove', { get: () => lastUserMove });
  Object.assign(globalThis, { __agentsLive });
}

void boot();
