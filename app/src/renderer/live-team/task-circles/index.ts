// "Tasks around": if this is turned on, each task that the owner starts appears as a circle beside its agent.
import { fill, h } from '../../shared/h.ts';
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { shapeActs } from '../chrome/toolbar.ts';
import { viewChanged } from '../chrome/views.ts';
import { forAgent } from '../live-model/agent-words.ts';
import { allChanged } from '../live-model/board.ts';
import { S } from '../live-model/store.ts';
import { missionDropped, missionFinished, missionMoved, missionStarted } from '../missions/missions.ts';
import { ico } from '../page/icons.ts';
import { toast } from '../page/toasts.ts';
import { cardsMoved, shapeLeft } from '../team-view/team-view.ts';
import { wall } from '../team-view/wall-state.ts';
import { t } from '../words/words.ts';
import { ownTellers } from '../writing/tell-owner.ts';
import { buildAim, paintAim } from './aim.ts';
import {
  adopt,
  adoptRunning,
  circleChanged,
  circleOf,
  circleRemoved,
  circles,
  circlesChanged,
  follow,
  isOver,
  ORB,
  remove,
  stateOf,
  storeSwitch,
} from './circles.ts';
import { stateWords } from './draw-circle.ts';
import { forgetCircle, isSeen, paintCircle, paintCircles, placeCircles } from './layer.ts';
import { keepPlaces, layer, forgetFoundPlaces } from './places.ts';
import { buildPull, hideHandle, placeHandle } from './pull.ts';
import { KEPT, restore, saveSoon } from './stored-circles.ts';
import { buildPicker, closePicker, placePicker } from './task-picker.ts';
import { stopWatching, watchSoon } from './watch.ts';

const HINT = 'agentsLive.orbitHint';
const JUST_OVER = 10 * 60_000;

const news = h('span.sr-only', { role: 'status' });

export function offerTaskCircles() {
  const button = h('button.orb-switch', {
    type: 'button',
    title: t('orb_hint'),
    'aria-pressed': String(ORB.on),
  });
  fill(button, ico('orbit'), h('span', t('orb_btn')));
  button.onclick = () => {
    ORB.on = !ORB.on;
    button.ariaPressed = String(ORB.on);
    storeSwitch();
    if (ORB.on) circlesReady(true);
    else {
      hideHandle();
      closePicker();
      stopWatching();
      placeAll();
    }
    if (!ORB.on || storedChoice(HINT)) return;
    storeChoice(HINT, '1');
    toast(t('orb_first'), '', undefined, 10_000);
  };
  shapeActs.push(button);

  layer.append(news);
  wall().inner.append(layer);
  buildAim();
  buildPull();
  buildPicker();
  wall().main.addEventListener('scroll', placePicker, { passive: true });
  for (const change of [cardsMoved, circlesChanged]) change.add(placeAll);
  shapeLeft.add(({ isKept }) => {
    if (isKept) keepPlaces();
    else forgetFoundPlaces();
    saveSoon();
  });
  viewChanged.add(placeAll);
  allChanged.add(() => ORB.on && paintCircles());
  bindMissions();
  setInterval(tidy, 60_000);
}

function placeAll() {
  placeCircles();
  placeHandle();
  paintAim();
  placePicker();
}

function bindMissions() {
  missionStarted.add(({ mission, options }) => adopt(mission, options.seed));
  missionMoved.add(({ mission, line }) => follow(mission, line));
  missionFinished.add((mission) => follow(mission, ''));
  missionDropped.add((mission) => {
    const circle = circleOf(mission);
    if (circle) remove(circle);
  });
  // no notice of a completed task whose circle is in sight: the circle shows that the task is done
  ownTellers.push((mission) => {
    const circle = circleOf(mission);
    return mission.result?.state === 'completed' && circle !== undefined && isSeen(circle);
  });
  circlesChanged.add(saveSoon);
  circleRemoved.add((circle) => {
    forgetCircle(circle);
    saveSoon();
  });
  circleChanged.add(({ circle, isNews }) => {
    paintCircle(circle);
    if (!circle.mission && !isOver(circle)) watchSoon(2500);
    if (!isNews) return;
    saveSoon();
    const state = stateOf(circle);
    const goes = forAgent(S.byId.get(circle.agentId), t(stateWords[state]));
    if (state !== 'send' && state !== 'run') news.textContent = `${circle.label}. ${goes}`;
  });
}

/** Shows the circles. Call it once the agents are loaded, and with `byHand` when the owner turns the circles on. */
export function circlesReady(byHand = false) {
  if (!ORB.on || !S.ready) return;
  restore();
  if (byHand) dropOver(JUST_OVER);
  adoptRunning();
  watchSoon(300);
  placeAll();
}

function dropOver(age: number) {
  for (const circle of [...circles.values()])
    if (circle.doneAt && Date.now() - circle.doneAt > age) remove(circle);
}

function tidy() {
  if (!ORB.on || !S.ready) return;
  dropOver(KEPT);
  for (const circle of [...circles.values()]) if (!S.byId.has(circle.agentId)) remove(circle);
}
