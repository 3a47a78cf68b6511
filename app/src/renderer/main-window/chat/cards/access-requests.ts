// The access requests of the open conversation. Only the platform's list says which requests are open. A decision goes
// to the agent that asked, which may be another one than the conversation's agent.
import { cut } from '../../../../shared/cut.ts';
import { readsInOrder } from '../../../../shared/late-answers.ts';
import type {
  ActionRequestView,
  OAuthAttempt,
  RequestDecided,
} from '../../../../shared/records/connection.ts';
import { listeners } from '../../../shared/listeners.ts';
import { onOutdated } from '../../../shared/outdated.ts';
import { ownerWaits } from '../../../shared/owner-waits.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { isDecidedBefore } from '../../../shared/unanswered.ts';
import { answerTo, markUnderWay } from '../../../shared/under-way.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { stateOfVisit, place, whenOpened, whenSettled } from '../../ground/place/index.ts';
import { followContinuedRun, onRunEvent, sayProgress } from '../run/index.ts';
import { accessRequestCard, type AccessRequestCard, type RequestView } from './access-request-card.ts';
import { endCard, showCard, type Note } from './card-frame.ts';
import { cancelSignIn, checkSignIn, isUnderWay, onSignIn, signInWords } from './outside-sign-ins.ts';

/**
 * How often the list is read. Events tell only of requests made in the run that this window follows, and not of
 * requests that were settled on the website.
 */
const REQUEST_REFRESH_MS = 20_000;

interface Shown {
  view: RequestView;
  card: AccessRequestCard;
  /** The id of the latest sign-in for this request, no matter who began it. */
  attemptId: string;
}

const visit = stateOfVisit('conversation', () => ({
  shown: new Map<string, Shown>(),
  begin: readsInOrder(),
}));
/**
 * Sign-ins begun in this window, by request id. Only after such a sign-in does the agent get the account without
 * another click of the owner.
 */
const ownSignIns = new Map<string, OAuthAttempt>();
const requestEnded = listeners<string>();
let refreshTimer: number | undefined;

/** Adds a listener, called with the id of a request when the owner has decided it, in this window or not. */
export const onRequestEnded = requestEnded.add;

export function startAccessRequests() {
  const load = () => void loadRequests();
  whenOpened.fill('accessRequests', load);
  whenSettled.fill('accessRequests', load);
  onRunEvent('tool_needs_connection', ({ message, title }) => {
    if (message || title) sayProgress(cut(message || title, 140));
    load();
  });
  qv2.onActionDone(load);
  onOutdated(load);
  onSignIn((attempt) => void applySignIn(attempt));
}

/** Reads the conversation's requests. True if the list was read and the conversation is still open. Never throws. */
export async function loadRequests(): Promise<boolean> {
  if (!place.conversationId) return false;
  const askedIn = visit();
  const isWanted = askedIn.begin();
  refreshLater();
  const answer = await qv2OfOpenBusiness()
    .listRequests(place.agentId, place.conversationId)
    .catch(() => undefined);
  if (!answer || askedIn !== visit()) return false;
  if (isWanted()) paintList(answer.requests);
  return true;
}

/**
 * Scrolls to the request's card and focuses it. False if the request has no open card. If the owner is pressing keys,
 * the focus stays where it is, because Enter would share the account.
 */
export async function leadToRequest(requestId: string): Promise<boolean> {
  const hasWaited = ownerWaits();
  await loadRequests();
  const takesFocus = hasWaited();
  const shown = visit().shown.get(requestId);
  if (!shown || shown.view.stage === 'ended') return false;
  const { element } = shown.card;
  element.scrollIntoView({ block: 'center' });
  const control = element.querySelector<HTMLElement>('.request-controls :is(select, button)');
  if (takesFocus) control?.focus({ preventScroll: true });
  return true;
}

function refreshLater() {
  clearTimeout(refreshTimer);
  refreshTimer = window.setTimeout(
    () => (document.hidden ? refreshLater() : void loadRequests()),
    REQUEST_REFRESH_MS,
  );
}

function paintList(requests: ActionRequestView[]) {
  const { shown } = visit();
  const listed = firstOfEachNeed(requests).filter((one) => one.conversation_id === place.conversationId);
  for (const request of listed) {
    const known = shown.get(request.id);
    if (known) change(known, { request });
    else shown.set(request.id, show(request));
  }
  for (const [id, one] of shown) {
    if (one.view.stage !== 'idle' || listed.some((request) => request.id === id)) continue;
    shown.delete(id);
    end(one, { words: () => t('request_resolved_elsewhere') });
  }
}

function firstOfEachNeed(requests: ActionRequestView[]) {
  const needs = requests.map(({ agent_id, kind, target }) => [agent_id, kind, target].join('|'));
  return requests.filter((_request, at) => needs.indexOf(needs[at] ?? '') === at);
}

/**
 * Identifies the decision on a request, so that a card that is drawn later can show that the decision is still being
 * sent.
 */
const pressOn = ({ id }: ActionRequestView) => `access request ${id}`;

/** The card that shows the request now: if the owner has left and reopened the conversation, the card is a new one. */
const cardNow = (shown: Shown) => visit().shown.get(shown.view.request.id) ?? shown;

function show(request: ActionRequestView): Shown {
  const stage = answerTo(pressOn(request)) ? 'working' : 'idle';
  const view: RequestView = { request, stage, instanceId: '' };
  const card = accessRequestCard(view, {
    share: (instanceId) => grant(shown, instanceId),
    connect: () => connect(shown),
    check: () => checkSignIn(shown.attemptId),
    cancel: () => cancelSignIn(shown.attemptId),
    dismiss: () => dismiss(shown),
  });
  const shown: Shown = { view, card, attemptId: '' };
  const begunEarlier = ownSignIns.get(request.id);
  if (begunEarlier) showSignIn(shown, begunEarlier);
  showCard(card.element);
  return shown;
}

function change({ view, card }: Shown, changes: Partial<RequestView>) {
  Object.assign(view, changes);
  card.paint();
}

function fail(shown: Shown, failure: unknown) {
  change(shown, { stage: 'idle', note: { words: () => friendlyError(failure), tone: 'bad' } });
}

function end(shown: Shown, note: Note) {
  change(shown, { stage: 'ended', note });
  endCard(shown.card.element);
  requestEnded.tell(shown.view.request.id);
}

function grant(shown: Shown, instanceId: string) {
  const { agent_id, id } = shown.view.request;
  return decide(shown, qv2OfOpenBusiness().grantRequest(agent_id, id, instanceId), (continuation) => {
    const goesOn: WordKey = continuation?.followup ? 'request_granted' : 'request_granted_queued';
    return { words: () => t(continuation?.queued ? goesOn : 'request_granted_no_continuation'), tone: 'ok' };
  });
}

async function dismiss(shown: Shown) {
  const own = qv2OfOpenBusiness();
  const { agent_id, id } = shown.view.request;
  const decidedIn = visit();
  await decide(shown, own.dismissRequest(agent_id, id), () => ({ words: () => t('request_dismissed') }));
  if (shown.view.stage !== 'ended') return;
  // if the platform lists the request again, its card comes back; lists that were requested before now are ignored
  decidedIn.shown.delete(id);
  decidedIn.begin()();
}

async function decide(
  shown: Shown,
  decision: Promise<RequestDecided>,
  noteFor: (continuation: RequestDecided['continuation']) => Note,
) {
  const answered = markUnderWay(pressOn(shown.view.request));
  change(shown, { stage: 'working', note: undefined });
  try {
    const { continuation } = await decision.finally(answered);
    end(cardNow(shown), noteFor(continuation));
    if (continuation?.queued && shown.view.request.conversation_id === place.conversationId)
      followContinuedRun(String(continuation.run_id ?? ''));
  } catch (failure) {
    if (isDecidedBefore(failure)) end(cardNow(shown), { words: () => friendlyError(failure), tone: 'ok' });
    else fail(cardNow(shown), failure);
  }
}

async function connect(shown: Shown) {
  const { target: provider, id: requestId, agent_id, conversation_id } = shown.view.request;
  const answered = markUnderWay(pressOn(shown.view.request));
  const begun = qv2OfOpenBusiness().oauthStart({
    provider,
    requestId,
    agentId: agent_id,
    conversationId: conversation_id,
  });
  /** The request's card once the platform has answered. If the conversation was reopened, unlocks its new card. */
  function cardAfter() {
    const card = cardNow(shown);
    if (card !== shown && card.view.stage === 'working') change(card, { stage: 'idle' });
    return card;
  }
  try {
    const attempt = await begun.finally(answered);
    if (isUnderWay(attempt)) ownSignIns.set(requestId, attempt);
    showSignIn(cardAfter(), attempt);
  } catch (failure) {
    const card = cardAfter();
    // shows no failure if the owner has declined the request while the sign-in was being started
    if (card.view.stage === 'idle') fail(card, failure);
  }
}

async function applySignIn(attempt: OAuthAttempt) {
  const { attempt_id, request_id, status } = attempt;
  const isOwn = ownSignIns.get(request_id)?.attempt_id === attempt_id;
  if (isOwn && !isUnderWay(attempt)) ownSignIns.delete(request_id);
  const shown = visit().shown.get(request_id);
  if (shown && !ownSignIns.has(request_id)) showSignIn(shown, attempt);
  if (status !== 'connected') return;

  const isListFresh = await loadRequests();
  if (!isOwn || !isListFresh || shown?.view.stage !== 'idle') return;
  const account = accountProvenBy(attempt, shown.view.request);
  if (account) await grant(shown, account);
}

/** Shows the state of a sign-in. Ignores states that are reported once the owner has granted or declined access. */
function showSignIn(shown: Shown, attempt: OAuthAttempt) {
  const { stage, request, instanceId } = shown.view;
  if (stage === 'working' || stage === 'ended') return;
  shown.attemptId = attempt.attempt_id;
  change(shown, {
    stage: isUnderWay(attempt) ? 'waiting' : 'idle',
    instanceId: attempt.instance_id || instanceId,
    note: { words: () => signInWords(attempt, request.label) },
  });
}

/**
 * The account that the owner has just signed in to. If the attempt doesn't name it, returns the only account that is
 * offered, or undefined if there are several.
 */
function accountProvenBy({ instance_id }: OAuthAttempt, { available_instances: offered }: ActionRequestView) {
  if (instance_id) return offered.find(({ id }) => id === instance_id)?.id;
  return offered.length === 1 ? offered[0]?.id : undefined;
}
