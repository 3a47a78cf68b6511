// The conversation with one agent, beside the cards. Only for the platform's site: the app has its own chat.
import './conversation.css';
import { newest } from '../../../shared/late-answers.ts';
import { $ } from '../../shared/element.ts';
import { fill, h } from '../../shared/h.ts';
import { onEnter } from '../../shared/keys.ts';
import { serverMs } from '../../shared/platform-time.ts';
import { settingsButton } from '../agent-settings/index.ts';
import { avatarEl, facesChanged } from '../card-parts/faces.ts';
import { statusWord } from '../card-parts/status-line.ts';
import { iconButton } from '../chrome/icon-button.ts';
import { joinLayers, leaveLayers } from '../chrome/layers.ts';
import { currentView } from '../chrome/views.ts';
import { allChanged, dataArrived, nodeChanged } from '../live-model/board.ts';
import type { Conversation } from '../live-model/mission-records.ts';
import { roleOf } from '../live-model/agent-words.ts';
import { fieldsOf, listIn } from '../live-model/records.ts';
import { statusOf } from '../live-model/statuses.ts';
import { agentKey, isManager, isOff, S } from '../live-model/store.ts';
import { UNR, unrRead } from '../live-model/unread.ts';
import { convLookup } from '../missions/conversation-lookup.ts';
import { missionAnswered, missionFinished, missionMoved } from '../missions/missions.ts';
import { commandAccepted } from '../missions/sending.ts';
import { convLocal, DEMO } from '../page/environment.ts';
import { ico } from '../page/icons.ts';
import { HttpError } from '../page/platform-access.ts';
import { Live } from '../page/routes.ts';
import { enc, shortName, str } from '../page/text.ts';
import { waButton } from '../whatsapp/index.ts';
import { t } from '../words/words.ts';
import { offSwitch } from '../writing/agent-status.ts';
import { ACTS, actsChanged, actsList, actsLoad } from '../writing/common-actions.ts';
import {
  convOpen as reopen,
  newConversation,
  selectAgent,
  type OpenOptions,
} from '../writing/conversation.ts';
import { draftActs, saveDraft } from '../writing/drafts.ts';
import { convSubmit, lastConversation, showRefusalsWith, onTheWayChanged } from '../writing/submit.ts';
import { voxCancel } from '../writing/voice-message.ts';
import { makeWritingBox } from '../writing/writing-box.ts';
import { buildLiveLine, liveEl, paintLive } from './live-line.ts';
import { buildNeeds, forgetNeeds, loadAccess, loadApprovals, needsEl } from './needs.ts';
import {
  alsoEl,
  buildList,
  isListOpen,
  listButton,
  listedHere,
  listEl,
  loadList,
  toggleList,
} from './other-conversations.ts';
import {
  isShown,
  panelAgent,
  panelMissions,
  panelWaiting,
  readWanted,
  RS,
  whileHere,
} from './panel-state.ts';
import { loadSteps, stepsEl } from './steps.ts';
import { body, buildThread, emptyThread, jump, paintThread, stickToEnd } from './thread.ts';

const BUSY = 2000;
const QUIET = 6000;

const el = $('result');
const face = h('span.cb-face');
const nameLine = h('b', { dir: 'auto' });
const subLine = h('small');
const newButton = iconButton('plus', t('cv_new'), () => reopen(RS.agentId, '', { fresh: true, focus: true }));
const settings = settingsButton(() => RS.agentId);
const off = h('.cb-err', { role: 'alert', hidden: true });
const refusal = h('.cb-err', { role: 'alert', dir: 'auto', hidden: true });
const acts = h('.cv-acts', { hidden: true });
const actsButton = h('button.ghost.tiny-btn', { type: 'button' });
const siteLink = h('a', { target: '_blank', rel: 'noopener' });
const ta = h('textarea', { rows: 1, dir: 'auto', enterkeyhint: 'send' });
const send = h('button.primary', { type: 'button' });
const agentName = () => shortName(panelAgent()?.name);
const box = makeWritingBox({
  el,
  ta,
  who: () => RS.agentId,
  placeholder: () => t(RS.convId ? 'c_continue' : 'ph', { name: agentName() }),
  label: () => t('cmdLabel', { name: panelAgent()?.name ?? '' }),
});
let timer: ReturnType<typeof setTimeout> | undefined;
let areActsOpen = false;
/**
 * Call this at every change of the thread and before every read of its messages. What an earlier read brings is then
 * ignored, since it would undo the change.
 */
const begin = newest();

const isOpen = () => RS.agentId !== '';
const isSheet = () => innerWidth < 760;

build();

function build() {
  buildThread();
  buildLiveLine();
  buildList();
  buildNeeds();
  fill(send, ico('send'));
  send.title = send.ariaLabel = t('send');
  send.onclick = submit;
  actsButton.textContent = t('actsTitle');
  actsButton.onclick = () => {
    areActsOpen = !areActsOpen;
    paintActs();
  };
  siteLink.textContent = t('cv_elsewhere');
  fill(
    el,
    h(
      'header',
      face,
      h('span.lines', nameLine, subLine),
      listButton,
      newButton,
      settings,
      iconButton('close', t('cv_close'), closePanel),
    ),
    listEl,
    alsoEl,
    h('.cv-middle', body, jump),
    needsEl,
    stepsEl,
    liveEl,
    h('.cv-write', acts, off, refusal, box.chips, h('.cv-line', box.tools, ta, send)),
    h(
      'footer',
      actsButton,
      waButton(() => RS.agentId),
      siteLink,
      DEMO && h('small', t('cv_demo')),
    ),
  );
  ta.oninput = () => saveDraft(RS.agentId, ta.value, box.act);
  ta.onkeydown = onEnter(submit);
  joinLayers('conversation', { isOpen, close: closePanel });
  joinLayers('conversation-list', { isOpen: isListOpen, close: () => toggleList(false) });
  bindNews();
}

function bindNews() {
  const ofPanel = ({ agentId }: { agentId: string }) => agentId === RS.agentId;
  onTheWayChanged.add(({ agentId, conversation }) => {
    if (!isShown(agentId, conversation)) return;
    begin();
    stickToEnd();
    paint();
    if (!panelWaiting().length) readSoon(0);
  });
  showRefusalsWith((agentId, error) => {
    if (agentId !== RS.agentId) return false;
    refusal.textContent = error;
    refusal.hidden = false;
    return true;
  });
  commandAccepted.add(({ agentId, conversation, row }) => {
    if (agentId !== RS.agentId) return;
    if (!isShown(agentId, conversation)) {
      // commands from other text boxes go on with the conversation that the owner sees
      if (RS.convId) S.conv.set(agentId, RS.convId);
      return void loadList(true); // the message may have begun a conversation
    }
    begin();
    RS.active = undefined; // the next read brings the new run
    UNR.shown = RS.convId;
    if (row && !RS.msgs.some(({ id }) => id === row.id)) RS.msgs = [...RS.msgs, row];
    paintHead();
    paint();
  });
  actsChanged.add((agentId) => agentId === RS.agentId && paintActs());
  missionMoved.add(({ mission }) => ofPanel(mission) && paint());
  for (const news of [missionAnswered, missionFinished])
    news.add((mission) => ofPanel(mission) && readSoon(0));
  readWanted.add(() => readSoon(0));
  facesChanged.add(paintHead);
  nodeChanged.add((key) => key === agentKey(RS.agentId) && paintStatus());
  allChanged.add(() => isOpen() && paintLive());
  dataArrived.add(() => {
    if (!isOpen()) return;
    if (panelAgent()) paintHead();
    else closePanel();
  });
  setInterval(() => isOpen() && !document.hidden && paintLive(), 1000);
  document.addEventListener('visibilitychange', () => readSoon(0));
  addEventListener('resize', () => isOpen() && ($('scrim').hidden = !isSheet()));
}

export function convOpen(
  agentId: string,
  wanted: string,
  { fresh = false, focus = false, steps, sent }: OpenOptions,
) {
  if (!S.byId.has(agentId)) return;
  if (isSheet()) leaveLayers('command-box');
  const conversation = sent ?? wantedConversation(agentId, wanted, fresh);
  const isSame = isShown(agentId, conversation);
  if (!isSame) turnTo(agentId, conversation);
  if (steps !== undefined) RS.stepsOpen = steps;
  if (RS.convId) {
    S.conv.set(agentId, RS.convId);
    markRead();
  }
  selectAgent(agentId);
  refusal.hidden = true;
  el.hidden = false;
  el.ariaLabel = panelAgent()?.name ?? '';
  document.body.classList.add('conv-on');
  $('scrim').hidden = !isSheet();
  paintHead();
  if (!isSame) {
    void actsLoad(agentId);
    if (!isSheet() && !S.hidden.has(agentId)) currentView()?.reveal(agentId);
    if (!RS.convId && !RS.fresh) void lookUp();
  }
  paint();
  readSoon(0);
  const isElsewhere = document.activeElement?.matches('input, textarea') && document.activeElement !== ta;
  if (!isSheet() && (focus || !isElsewhere)) setTimeout(() => isOpen() && box.focus(), 10);
}

function wantedConversation(agentId: string, wanted: string, fresh: boolean): Conversation {
  if (fresh) return newConversation();
  if (wanted && !convLocal()) return { id: wanted, isNew: false };
  return agentId === RS.agentId && !RS.fresh ? RS.conversation : lastConversation(agentId);
}

/** Opens the agent's last conversation, unless the owner has opened another one meanwhile. */
async function lookUp() {
  const { agentId, conversation } = RS;
  const convId = await convLookup(agentId);
  if (!convId || !isShown(agentId, conversation)) return;
  conversation.id ||= convId;
  markRead();
  paintHead();
  paint();
  readSoon(0);
}

function leaveConversation() {
  if (!isOpen()) return;
  markRead();
  voxCancel(box);
  saveDraft(RS.agentId, ta.value, box.act);
}

function turnTo(agentId: string, conversation: Conversation) {
  leaveConversation();
  forgetNeeds();
  Object.assign(RS, {
    agentId,
    conversation,
    msgs: [],
    active: undefined,
    loaded: false,
    failed: false,
    stopping: false,
    stepsOpen: false,
  });
  begin();
  areActsOpen = false;
  emptyThread();
  takeDraft();
  box.paint();
  void loadList(true);
}

function takeDraft() {
  ta.value = S.drafts.get(RS.agentId) ?? '';
  box.act = draftActs.get(RS.agentId);
}

function closePanel() {
  if (!isOpen()) return;
  leaveConversation();
  const { agentId } = RS;
  const hadFocus = el.contains(document.activeElement);
  Object.assign(RS, { agentId: '', conversation: { id: '', isNew: false } });
  begin();
  UNR.shown = '';
  clearTimeout(timer);
  el.hidden = true;
  $('scrim').hidden = true;
  document.body.classList.remove('conv-on');
  selectAgent('');
  if (hadFocus) currentView()?.focusCard(agentId);
}

/** Marks the open conversation as read, up to its newest known message or change. */
function markRead() {
  if (!RS.convId || convLocal()) return;
  UNR.shown = RS.convId;
  const listed = listedHere();
  const times = [...RS.msgs.map(({ created_at }) => created_at), listed?.updated_at];
  const newest = Math.max(0, ...times.map((at) => serverMs(at as string)));
  const count = listed?.messages_count;
  unrRead(RS.convId, newest || undefined, typeof count === 'number' ? count : null);
}

function readSoon(ms: number) {
  clearTimeout(timer);
  if (isOpen() && !document.hidden) timer = setTimeout(() => void read(), ms);
}

async function read() {
  const isHere = whileHere();
  await Promise.all([readThread(), loadApprovals(), loadAccess()]);
  if (!isHere()) return;
  void loadSteps();
  void loadList();
  const isBusy = RS.active || panelWaiting().length || panelMissions().some(({ finished }) => !finished);
  readSoon(isBusy ? BUSY : QUIET);
}

async function readThread() {
  const { agentId, convId } = RS;
  if (convLocal() || !convId || (RS.loaded && panelWaiting().length)) return paint();
  const isWanted = begin();
  try {
    const answer = fieldsOf(await Live.thread(agentId, convId));
    if (!isWanted()) return;
    const { id, created_at } = fieldsOf(answer.active_run);
    Object.assign(RS, {
      msgs: listIn(answer, 'messages'),
      active: str(id) ? { id: str(id), at: serverMs(created_at as string) || beganAt(str(id)) } : undefined,
      loaded: true,
      failed: false,
    });
  } catch (failure) {
    if (!isWanted() || !(failure instanceof HttpError) || failure.status === 401) return;
    RS.failed = !RS.loaded;
  }
  paint();
}

/** When a run began; the present time if this page doesn't know. */
const beganAt = (runId: string) =>
  (RS.active?.id === runId && RS.active.at) ||
  panelMissions().find((mission) => mission.runId === runId)?.at ||
  Date.now();

function paint() {
  if (!isOpen()) return;
  paintThread();
  paintLive();
  paintActs();
}

function paintStatus() {
  const agent = panelAgent();
  if (!agent) return;
  const status = statusWord(statusOf(agentKey(agent.id)), agent);
  subLine.textContent = [roleOf(agent) && shortName(agent.name), status].filter(Boolean).join(' · ');
}

function paintHead() {
  const agent = panelAgent();
  if (!agent) return;
  fill(face, avatarEl(agent));
  nameLine.textContent = roleOf(agent) || agent.name;
  paintStatus();
  settings.hidden = isManager(agent) || convLocal();
  const isAsleep = isOff(agent);
  ta.disabled = send.disabled = isAsleep;
  if (off.hidden === isAsleep) {
    off.hidden = !isAsleep;
    fill(off, isAsleep && offSwitch(agent, paintHead));
  }
  newButton.hidden = siteLink.hidden = !RS.convId || convLocal();
  siteLink.href = isManager(agent)
    ? '/agents?tab=team'
    : `/agents?agent=${enc(agent.id)}&conv=${enc(RS.convId)}`;
}

let shownActs = '';

function paintActs() {
  const entry = ACTS.get(RS.agentId);
  const has = (entry?.items.length ?? 0) > 0;
  const isEmpty = !RS.convId && !RS.msgs.length && !panelWaiting().length;
  acts.hidden = !has || !(isEmpty || areActsOpen);
  actsButton.hidden = !has || isEmpty;
  const signature = [RS.agentId, ...(entry?.items ?? []).map(({ label }) => label)].join('\n');
  if (!entry || acts.hidden || signature === shownActs) return;
  shownActs = signature;
  const choose = box.choose;
  fill(
    acts,
    actsList(RS.agentId, entry, (action) => choose(box.act?.label === action.label ? undefined : action)),
  );
}

function submit() {
  const agent = panelAgent();
  const written = { text: ta.value, act: box.act };
  if (!agent || isOff(agent) || !convSubmit(agent.id, written, !RS.fresh, RS.conversation)) return;
  ta.value = '';
  box.act = undefined;
  saveDraft(agent.id, '');
  box.paint();
}
