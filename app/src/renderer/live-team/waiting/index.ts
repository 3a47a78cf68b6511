// Keeps "Waiting for you" up to date while the page is visible.
import { toolbarActs } from '../chrome/toolbar.ts';
import { allChanged, dataArrived } from '../live-model/board.ts';
import type { Mission } from '../live-model/mission-records.ts';
import { S } from '../live-model/store.ts';
import { forgetUnreadOfGone, unrAdd, unrCheck, unrInit, unrOf } from '../live-model/unread.ts';
import { missionFinished } from '../missions/missions.ts';
import { convLocal } from '../page/environment.ts';
import { clip } from '../page/text.ts';
import { answerStates, cardMarks } from '../team-view/cards.ts';
import { sayText } from '../../../shared/message-files.ts';
import { waitButton, waitLoad, waitPaint } from './waiting-list.ts';

const EVERY = 20_000;
const FIRST_CHECK = 4000;

export function offerWaiting() {
  if (convLocal()) return;
  unrInit();
  toolbarActs.push(waitButton());
  cardMarks.push(({ id }) => (unrOf(id).length ? 'unr' : ''));
  answerStates.push((id) => (unrOf(id).length ? 'final' : ''));
  missionFinished.add(noteAnswer);
  allChanged.add(waitPaint);
  dataArrived.add(() => {
    forgetUnreadOfGone();
    waitPaint();
  });
  setInterval(() => {
    if (document.hidden || !S.ready) return;
    void waitLoad();
    void unrCheck();
  }, EVERY);
}

export function waitingReady() {
  if (convLocal()) return;
  void waitLoad(true);
  setTimeout(unrCheck, FIRST_CHECK);
}

function noteAnswer({ mode, result, convId, agentId, answer, texts }: Mission) {
  if (mode !== 'live' || result?.state !== 'completed') return;
  const title = clip(sayText(texts[0]), 60);
  unrAdd({ agentId, convId, at: answer?.at || Date.now(), title });
}
