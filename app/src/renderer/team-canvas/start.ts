// Binds the parts of the canvas to each other, and starts it.
import './team-canvas.css';
import { $ } from '../shared/element.ts';
import { buildHeader } from './chrome/header.ts';
import { joinLayers } from './chrome/layers.ts';
import { bindKeys } from './chrome/keys.ts';
import { buildToolbar, updateCounts } from './chrome/toolbar.ts';
import { currentView, initialView, offerView, setView, shownView, viewChanged } from './chrome/views.ts';
import { buildZoom, lastUserMove, showPercent, userMoved, zoomBy } from './chrome/zoom.ts';
import { facesChanged } from './card-parts/faces.ts';
import { agentOfItem, desktopCanvas } from './feed/desktop-hook.ts';
import { buildFeed, forgetFeed, wallFeed } from './feed/feed-column.ts';
import { bindLifecycle } from './lifecycle.ts';
import { layoutWanted } from './live-model/board.ts';
import { listRead, startPolling } from './live-model/polling.ts';
import { S } from './live-model/store.ts';
import { loadTeam } from './load.ts';
import { syncMissionDels } from './missions/missions.ts';
import { onDataChanged } from './missions/passive.ts';
import { desktop, FIXTURE } from './page/environment.ts';
import { goLogin, HttpError, readyToken } from './page/platform-access.ts';
import { bindWall } from './team-view/by-hand.ts';
import { buildTeamView, resizeTeamView } from './team-view/index.ts';
import { flashWall } from './team-view/flash.ts';
import { wallFitWindow, wallMoved, wallPainted, wallPercent } from './team-view/team-view.ts';
import { RTL, LANG } from './words/language.ts';
import { loadWords, t } from './words/words.ts';
import { openAgent } from './writing/open-agent.ts';

async function boot() {
  await loadWords();
  document.documentElement.lang = LANG;
  document.documentElement.dir = RTL ? 'rtl' : 'ltr';
  $('loadingText').textContent = t('loading');

  offerView('team', buildTeamView());
  buildHeader({ replay() {} });
  buildToolbar({ openPalette() {} });
  buildZoom();
  buildFeed((item) => {
    const id = agentOfItem(item);
    if (id) showAgent(id);
  });
  bindViews();
  bindKeys({ togglePalette() {}, typed() {} });
  bindLifecycle(resizeTeamView);
  if (desktop) {
    desktopCanvas(desktop, {
      open: showAgent,
      fit: () => (shownView() === 'team' ? wallFitWindow() : zoomBy(0)),
      lastUserMove: () => lastUserMove,
    });
  }
  if (!FIXTURE && !(await hasToken())) return goLogin();
  void loadTeam(() => {
    setView(initialView());
    layoutWanted.tell();
    startPolling();
  });
}

/** Only a refusal leads to sign-in. Whatever else fails, the load fails too, and offers to try again. */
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
    open: (id, { keyboard }) => openAgent(id, { keyboard }),
  });
  layoutWanted.add(() => {
    currentView()?.layout();
    updateCounts();
  });
  listRead.add((poll) => {
    if (poll === 'dels') syncMissionDels();
    onDataChanged();
  });
  wallPainted.add(wallFeed);
  facesChanged.add(forgetFeed);
  const tellPercent = () => shownView() === 'team' && showPercent(wallPercent());
  wallMoved.add(tellPercent);
  viewChanged.add(tellPercent);
}

function showAgent(id: string) {
  currentView()?.reveal?.(id);
  flashWall(id);
  if (S.byId.has(id)) openAgent(id);
}

void joinLayers;
void boot();
