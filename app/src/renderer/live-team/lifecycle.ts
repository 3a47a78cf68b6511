// Updates the page after a change of the window's size, and every second while the page is visible.
import { allChanged, edgesChanged, layoutNow } from './live-model/board.ts';
import { schedAgents, schedDels, schedOps, stopPolling } from './live-model/polling.ts';
import { dropOverlays } from './live-model/statuses.ts';
import { S } from './live-model/store.ts';
import { isFollowed, pollMission } from './missions/missions.ts';
import { computePassive } from './missions/passive.ts';
import { FIXTURE, RM } from './page/environment.ts';

const RESTS_AFTER_RESIZE = 120;
const REPAINT_EVERY = 15;

export function bindLifecycle(onResize: () => void) {
  let uiTicks = 0;
  let resizing: ReturnType<typeof setTimeout> | undefined;

  function tick() {
    if (document.hidden || !S.ready) return;
    const now = Date.now();
    let isChanged = dropOverlays(now);
    const hasFaded = S.passive.fading.some(({ fadeAt }) => fadeAt < now);
    if (FIXTURE || hasFaded) computePassive();
    isChanged ||= hasFaded;
    if (isChanged) layoutNow();
    else if (++uiTicks % REPAINT_EVERY === 0) allChanged.tell(); // updates texts such as "5 minutes ago"
    edgesChanged.tell();
  }

  function rest() {
    stopPolling();
    for (const mission of S.missions.values()) clearTimeout(mission.pollT);
  }

  function wake() {
    if (!S.ready) return;
    if (!FIXTURE) {
      schedOps(0);
      schedDels(0);
      schedAgents();
    }
    for (const mission of S.missions.values()) if (isFollowed(mission)) pollMission(mission, 0);
    edgesChanged.tell();
  }

  setInterval(tick, 1000);
  document.addEventListener('visibilitychange', () => (document.hidden ? rest() : wake()));
  addEventListener('resize', () => {
    clearTimeout(resizing);
    resizing = setTimeout(() => S.ready && onResize(), RESTS_AFTER_RESIZE);
  });
  matchMedia('(prefers-reduced-motion: reduce)').addEventListener('change', ({ matches }) => {
    RM.on = matches;
    edgesChanged.tell();
  });
}
