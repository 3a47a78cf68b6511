// Regularly asks the platform for approvals, requests and questions that wait for the owner, and shows notices. The
// open business is checked more often than the others.
import { businessChanged, ownerSettled, tellWindow } from '../foundation/event-hub.ts';
import { withBusiness } from '../platform/business-scope.ts';
import { platformNow, platformTimeOf } from '../platform/clock.ts';
import { api, PlatformError } from '../platform/client.ts';
import { accountApi, openBusiness } from '../session/open-business.ts';
import { tm } from '../settings/main-words.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { route } from '../shared/platform-path.ts';
import {
  approvalOf,
  type Attention,
  type BusinessItem,
  type PendingApproval,
  type WaitingQuestion,
  type WaitingRequest,
} from '../shared/records/waiting.ts';
import { forgetAnnounced, isNews, noteKnown, takeLiveMark, type Need } from './announced.ts';
import { windowHidden } from './main-window.ts';
import { notify } from './notices.ts';
import { openConversation } from './open-conversation.ts';
import { countServerWaiting } from './tray.ts';

/** The most approvals that the platform lists. */
const MOST_LISTED = 100;
/** How much earlier than the first check an item may have been created and still be new: clocks differ a little. */
const CLOCKS_APART_MS = 10_000;

/** The watcher's state from a sign-in to the sign-out. Items found by the first checks are old and get no notice. */
interface Watch {
  /** When the first list of approvals was asked for, by the platform's clock. Undefined before its answer. */
  since?: number;
  attentionPrimed: boolean;
  elsewherePrimed: boolean;
  elsewhereBusy: boolean;
  /** Keys of the items that the last check of all businesses has left to the check of the open business. */
  leftToOpen: Set<string>;
  /** The items that the tray counts: those that wait in `business`. `began`: when the platform was asked for them. */
  counted: Attention & { business: string; approvals: PendingApproval[]; began: number };
  /** Whether the open business may have approvals that no list has shown yet: its last list was full or missing. */
  mayHaveOthers: boolean;
  /**
   * Maps items' ids to the time when the owner settled them. A check that started earlier may still list such an item.
   */
  settled: Map<string, number>;
  /** The owner's last messages. A list that was requested earlier may still have the questions that they answered. */
  answers: { hasAnswered(question: WaitingQuestion): boolean; at: number }[];
  stop(): void;
}

let watch: Watch | undefined;

export function startApprovalsWatcher(everyMs = watchEveryMs()) {
  if (watch) return;
  // a failure is ignored, since the next check tries again
  const beatHere = () => void withBusiness(openBusiness(), () => watchOpenBusiness(run)).catch(() => {});
  const beatElsewhere = () => void watchOtherBusinesses(run).catch(() => {});
  const timers = [setInterval(beatHere, everyMs), setInterval(beatElsewhere, 4 * everyMs)];
  const stopListening = businessChanged.listen(beatHere);
  const stopSettling = ownerSettled.listen((what) => {
    const hasAnswered = (question: WaitingQuestion) =>
      'conversationId' in what &&
      question.conversation_id === what.conversationId &&
      (question.team_mission_input_request_id ?? '') === what.missionRequestId;
    run.answers.push({ hasAnswered, at: performance.now() });
    const id = 'id' in what ? what.id : run.counted.questions.find(hasAnswered)?.id;
    if (!id) return;
    noteKnown(id);
    run.settled.set(id, performance.now());
    countServerWaiting(stillWaiting(run));
  });
  const run: Watch = {
    attentionPrimed: false,
    elsewherePrimed: false,
    elsewhereBusy: false,
    leftToOpen: new Set(),
    counted: nothingCounted(openBusiness()),
    mayHaveOthers: true,
    settled: new Map(),
    answers: [],
    stop() {
      timers.forEach(clearInterval);
      stopListening();
      stopSettling();
    },
  };
  watch = run;
  beatHere();
  beatElsewhere();
}

export function stopApprovalsWatcher() {
  watch?.stop();
  watch = undefined;
  forgetAnnounced();
  countServerWaiting(0);
}

const nothingCounted = (business: string) => ({
  business,
  began: -Infinity,
  approvals: [],
  requests: [],
  questions: [],
});

function stillWaiting({ counted: { approvals, requests, questions }, settled }: Watch): number {
  return [...approvals, ...requests, ...questions].filter(({ id }) => !settled.has(id)).length;
}

function watchEveryMs(): number {
  return Math.max(200, Number(process.env['QV_DESKTOP_WATCH_MS']) || 25_000);
}

/** Returns a function that tells whether the watcher is still running for the same owner. */
function whileSameOwner(run: Watch) {
  const owner = loadConfig().owner_id;
  return () => watch === run && loadConfig().owner_id === owner;
}

async function watchOpenBusiness(run: Watch) {
  if (!loadSessionSecret()) return;
  const isSameOwner = whileSameOwner(run);
  const business = openBusiness();
  const began = performance.now();
  // `began` is smaller if a later check was answered first
  const isWanted = () => isSameOwner() && openBusiness() === business && began >= run.counted.began;
  if (run.counted.business !== business) {
    run.counted = nothingCounted(business);
    run.mayHaveOthers = true;
    countServerWaiting(0);
  }

  const { ui_language: language } = loadConfig();
  const path = route`/api/agents/approvals?status=pending&limit=${MOST_LISTED}&lang=${language || undefined}`;
  const { approvals = [] } = await api<{ approvals?: PendingApproval[] }>('GET', path);
  if (!isWanted()) return;
  for (const approval of approvals)
    if (isNew(run, approval.id, run.mayHaveOthers, approval.created_at)) announceApproval(approval);
  run.mayHaveOthers = approvals.length >= MOST_LISTED;
  run.since ??= platformNow() - (performance.now() - began);

  const asked = performance.now();
  const attention = await readAttention();
  if (!isWanted()) return;
  run.answers = run.answers.filter(({ at }) => at >= asked);
  // a question that was answered since the list was requested is left to the next check
  if (attention)
    attention.questions = attention.questions.filter(
      (question) => !run.answers.some(({ hasAnswered }) => hasAnswered(question)),
    );
  Object.assign(run.counted, attention, { approvals, began });
  if (attention) for (const [id, at] of run.settled) if (at < began) run.settled.delete(id);
  const total = stillWaiting(run);
  countServerWaiting(total);
  tellWindow('approvals:changed', { count: approvals.length, approvals });
  if (!attention) return; // without `attention` the window keeps its last lists
  announceNeeds(run, attention);
  tellWindow('attention:changed', { ...attention, approvals: approvals.length, total });
}

/**
 * Whether a waiting item is seen for the first time and has come since the first check. Also marks it as seen, so only
 * the check that asks first gets true. If the item may have been waiting since before the first check, it is new only
 * if it was created after that check.
 */
function isNew({ since }: Watch, key: string, mayHaveWaited: boolean, createdAt?: string): boolean {
  if (!isNews(key)) return false;
  if (!mayHaveWaited) return true;
  const at = platformTimeOf(createdAt);
  return since !== undefined && (!at || at >= since - CLOCKS_APART_MS);
}

/** The agents' requests and questions that wait for the owner. Undefined after a failure; none on an older platform. */
async function readAttention(): Promise<Attention | undefined> {
  try {
    const { requests, questions } = await api<Partial<Attention>>('GET', '/api/agents/attention');
    return { requests: requests ?? [], questions: questions ?? [] };
  } catch (failure) {
    const isOlderPlatform = failure instanceof PlatformError && failure.refusal === 404;
    return isOlderPlatform ? { requests: [], questions: [] } : undefined;
  }
}

function announceNeeds(run: Watch, { requests, questions }: Attention) {
  for (const request of requests) {
    const account = request.label || request.target || '';
    announceNeed(run, 'request', request, `${tm('notify_connection')}: ${account}`);
  }
  for (const question of questions) {
    announceNeed(run, 'question', question, question.question || tm('notify_question'));
  }
  run.attentionPrimed = true;
}

/** Shows a notice for an approval, even if the main window is focused. */
function announceApproval(approval: PendingApproval) {
  const { agent_id, _human: words, _context: context } = approval;
  const title = tm('notify_approval', { agent: context?.agent?.name || tm('agent') });
  const businessId = openBusiness();
  const place = {
    agentId: agent_id || context?.agent?.id || '',
    conversationId: context?.conversation?.id ?? '',
  };
  notify(title, typeof words === 'string' ? words : '', () => openConversation(businessId, place, approval));
}

function announceNeed(run: Watch, need: Need, item: WaitingRequest, body: string) {
  const wasToldLive = takeLiveMark(need, item.conversation_id);
  if (!isNews(`${need}:${item.id}`) || wasToldLive || !run.attentionPrimed || !windowHidden()) return;
  const businessId = openBusiness();
  notify(item.agent_name, body, () => openConversation(businessId, placeOf(item)));
}

async function watchOtherBusinesses(run: Watch) {
  if (run.elsewhereBusy || !loadSessionSecret()) return;
  const isWanted = whileSameOwner(run);
  const path = route`/api/agents/businesses/waiting?lang=${loadConfig().ui_language || 'en'}`;
  run.elsewhereBusy = true;
  const { waiting = [], said = [] } = await accountApi<{ waiting?: BusinessItem[]; said?: BusinessItem[] }>(
    'GET',
    path,
    undefined,
    30_000,
  ).finally(() => (run.elsewhereBusy = false));
  if (!isWanted()) return;

  // the answer is about all businesses, so it is used even if the owner has opened another one meanwhile
  const open = openBusiness();
  const leftBefore = run.leftToOpen;
  run.leftToOpen = new Set();
  for (const item of waiting) {
    const key = keyOf(item);
    const isOpen = item.business_id === open;
    // `watchOpenBusiness` announces the items of the open business, but its list may lack some approvals
    if (isOpen && !(run.mayHaveOthers && item.type === 'approval')) {
      run.leftToOpen.add(key);
      continue;
    }
    if (!isNew(run, key, isOpen || leftBefore.has(key), item.at)) continue;
    if (isOpen) announceApproval(approvalOf(item));
    else if (run.elsewherePrimed) announceInBusiness(item);
  }
  for (const item of said) {
    const isInSight = item.business_id === open && !windowHidden();
    if (isNews(`said:${item.id}`) && run.elsewherePrimed && !isInSight) announceInBusiness(item);
  }
  run.elsewherePrimed = true;
  tellWindow('businesses:waiting', { waiting });
}

function keyOf({ type, id }: BusinessItem): string {
  return type === 'approval' ? id : `${type === 'access' ? 'request' : type}:${id}`;
}

function announceInBusiness(item: BusinessItem) {
  const title = [item.agent_name || tm('agent'), item.business_name].filter(Boolean).join(' · ');
  notify(title, item.text?.replace(/[*_#`]+/g, ''), () =>
    tellWindow('open-in-business', {
      ...placeOf(item),
      businessId: item.business_id ?? '',
      agentName: item.agent_name ?? '',
      approval: item.type === 'approval' ? approvalOf(item) : undefined,
    }),
  );
}

function placeOf({ agent_id, conversation_id }: WaitingRequest) {
  return { agentId: agent_id ?? '', conversationId: conversation_id ?? '' };
}
