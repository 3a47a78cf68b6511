// Asks the platform what waits for the owner: often for the open business, more slowly for all the others.
import { businessChanged, ownerSettled, tellWindow } from '../foundation/event-hub.ts';
import { withBusiness } from '../platform/business-scope.ts';
import { platformNow } from '../platform/clock.ts';
import { api, PlatformError } from '../platform/client.ts';
import { accountApi, openBusiness } from '../session/open-business.ts';
import { tm } from '../settings/main-words.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { route } from '../shared/platform-path.ts';
import type { Attention, BusinessItem, PendingApproval, WaitingRequest } from '../shared/records/waiting.ts';
import { forgetAnnounced, isNews, takeLiveMark, type Need } from './announced.ts';
import { leadTo } from './lead-to.ts';
import { windowHidden } from './main-window.ts';
import { notify } from './notices.ts';
import { countServerWaiting } from './tray.ts';

/** So many approvals the platform lists at once. */
const MOST_LISTED = 100;
/** What is on its way while it is looked for, and what the clocks are apart. */
const LOOK_MS = 10_000;

/** One run of the watcher, from a sign-in to its end. What waits at its first beats is old and is not announced. */
interface Watch {
  /** When the approvals were last read, by the platform's clock; 0 before. */
  lookedAt: number;
  attentionPrimed: boolean;
  elsewherePrimed: boolean;
  elsewhereBusy: boolean;
  /** What waited in the open business at the last such beat, by its keys. Behind a full list none of it was looked at. */
  waitedHere: Set<string>;
  /** The business that the tray counts for, with its lists at the last good reading. */
  counted: Attention & { business: string; approvals: PendingApproval[] };
  /** When the owner settled a thing, by its id. A beat that began earlier may still list it. */
  settled: Map<string, number>;
  stop(): void;
}

let watch: Watch | undefined;

export function startApprovalsWatcher(everyMs = watchEveryMs()) {
  if (watch) return;
  // A beat that fails is simply made again at the next period.
  const beatHere = () => void withBusiness(openBusiness(), () => watchOpenBusiness(run)).catch(() => {});
  const beatElsewhere = () => void watchOtherBusinesses(run).catch(() => {});
  const timers = [setInterval(beatHere, everyMs), setInterval(beatElsewhere, 4 * everyMs)];
  const stopListening = businessChanged.listen(beatHere);
  const stopSettling = ownerSettled.listen((what) => {
    const answered = (question: Attention['questions'][number]) =>
      'conversationId' in what &&
      question.conversation_id === what.conversationId &&
      (question.team_mission_input_request_id ?? '') === what.missionRequestId;
    const id = 'id' in what ? what.id : run.counted.questions.find(answered)?.id;
    if (!id) return;
    run.settled.set(id, performance.now());
    countServerWaiting(stillWaiting(run));
  });
  const run: Watch = {
    lookedAt: 0,
    attentionPrimed: false,
    elsewherePrimed: false,
    elsewhereBusy: false,
    waitedHere: new Set(),
    counted: nothingCounted(openBusiness()),
    settled: new Map(),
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

const nothingCounted = (business: string) => ({ business, approvals: [], requests: [], questions: [] });

function stillWaiting({ counted: { approvals, requests, questions }, settled }: Watch): number {
  return [...approvals, ...requests, ...questions].filter(({ id }) => !settled.has(id)).length;
}

function watchEveryMs(): number {
  return Math.max(200, Number(process.env['QV_DESKTOP_WATCH_MS']) || 25_000);
}

/** Answers whether this run still goes on, for the owner of this moment. */
function whileSameOwner(run: Watch) {
  const owner = loadConfig().owner_id;
  return () => watch === run && loadConfig().owner_id === owner;
}

async function watchOpenBusiness(run: Watch) {
  if (!loadSessionSecret()) return;
  const isSameOwner = whileSameOwner(run);
  const business = openBusiness();
  const isWanted = () => isSameOwner() && openBusiness() === business;
  if (run.counted.business !== business) {
    run.counted = nothingCounted(business);
    countServerWaiting(0);
  }

  const began = performance.now();
  const { ui_language: language } = loadConfig();
  const path = route`/api/agents/approvals?status=pending&limit=${MOST_LISTED}&lang=${language || undefined}`;
  const { approvals = [] } = await api<{ approvals?: PendingApproval[] }>('GET', path);
  if (!isWanted()) return;
  // behind a full list others had waited already: they move up with each decision
  const wasFull = run.counted.approvals.length >= MOST_LISTED;
  const isSince = ({ created_at }: PendingApproval) =>
    !wasFull || !(Date.parse(created_at ?? '') < run.lookedAt - LOOK_MS);
  for (const approval of approvals) {
    if (isNews(approval.id) && run.lookedAt && isSince(approval)) announceApproval(approval);
  }
  run.lookedAt = platformNow();

  const attention = await readAttention();
  if (!isWanted()) return;
  Object.assign(run.counted, attention, { approvals });
  if (attention) for (const [id, at] of run.settled) if (at < began) run.settled.delete(id);
  const total = stillWaiting(run);
  countServerWaiting(total);
  tellWindow('approvals:changed', { count: approvals.length, approvals });
  if (!attention) return; // the window keeps the lists it has
  announceNeeds(run, attention);
  tellWindow('attention:changed', { ...attention, approvals: approvals.length, total });
}

/** Nothing after a failure, which says nothing of what waits. Only an older platform has no such lists at all. */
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

/** Also while the owner looks at the app. */
function announceApproval({ id, agent_id, _human: words, _context: context }: PendingApproval) {
  const title = tm('notify_approval', { agent: context?.agent?.name || tm('agent') });
  const businessId = openBusiness();
  const place = {
    agentId: agent_id || context?.agent?.id || '',
    conversationId: context?.conversation?.id ?? '',
  };
  notify(title, typeof words === 'string' ? words : '', () => leadTo(businessId, place, id));
}

function announceNeed(run: Watch, need: Need, item: WaitingRequest, body: string) {
  const wasToldLive = takeLiveMark(need, item.conversation_id);
  if (!isNews(`${need}:${item.id}`) || wasToldLive || !run.attentionPrimed || !windowHidden()) return;
  const businessId = openBusiness();
  notify(item.agent_name, body, () => leadTo(businessId, placeOf(item)));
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

  // The answer is the whole account's, so it holds whichever business is open by now.
  const open = openBusiness();
  const isHere = ({ business_id }: BusinessItem) => business_id === open; // the other beat announces it, under the same key
  for (const item of waiting) {
    if (isHere(item)) continue;
    const key = keyOf(item);
    if (isNews(key) && run.elsewherePrimed && !run.waitedHere.has(key)) announceInBusiness(item);
  }
  run.waitedHere = new Set(waiting.filter(isHere).map(keyOf));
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
    }),
  );
}

function placeOf({ agent_id, conversation_id }: WaitingRequest) {
  return { agentId: agent_id ?? '', conversationId: conversation_id ?? '' };
}
