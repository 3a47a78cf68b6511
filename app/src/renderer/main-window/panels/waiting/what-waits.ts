// What the agents of the open business wait for, and which of it was settled recently. Draws nothing.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import type {
  Attention,
  PendingApproval,
  WaitingQuestion,
  WaitingRequest,
} from '../../../../shared/records/waiting.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { businesses, qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { lookupLanguage } from '../../../words/lookup.ts';
import {
  approvalId,
  onApprovalDecided,
  onDecisionUnderWay,
  onQuestionEnded,
  onRequestEnded,
} from '../../chat/cards/index.ts';
import { localWaiting, onLocalWaiting } from '../../ground/notices/index.ts';
import { stateOfVisit, onPlace } from '../../ground/place/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';

/** For this long, the platform may still list a settled item. If it does so later, the item waits again. */
const ON_ITS_WAY_MS = 60_000;

/** How many approvals are added by "Show more". The main process regularly reads as many. */
const PAGE = 100;

type Kind = 'approvals' | 'requests' | 'questions';

interface WhatWaits {
  approvals: PendingApproval[];
  /** How many approvals the owner wants to see. */
  most: number;
  /**
   * Set if more approvals may wait than are listed. `next`: they are shown if the owner asks for more. `later`: the
   * platform lists no more of them until the owner has decided on some of those shown.
   */
  further?: 'next' | 'later';
  requests: WaitingRequest[];
  questions: WaitingQuestion[];
  /**
   * Whether the approvals were read, and whether the requests and questions were (`attention`). Until then, an empty
   * list of them doesn't mean that nothing waits.
   */
  read: { approvals: boolean; attention: boolean };
  /** The error of the last read that this window has made. */
  failure?: unknown;
  /**
   * For each kind, maps the id of a settled item to the time when the owner settled it. Such an item isn't counted, but
   * is listed until the items of its kind are read again.
   */
  settled: Record<Kind, Map<string, number>>;
  /** The time at which this business was opened, or the page loaded. */
  since: number;
}

const changed = listeners();
const settling = listeners<string>();

/** Adds a listener, called with the id of anything that the owner settles, in the waiting list or in a conversation. */
export const onSettled = settling.add;

/** What waits in the open business. Call this before an `await`, so that late answers count for the right business. */
export const whatWaits = stateOfVisit('business', (): WhatWaits => ({
  approvals: [],
  most: PAGE,
  requests: [],
  questions: [],
  read: { approvals: false, attention: false },
  settled: { approvals: new Map(), requests: new Map(), questions: new Map() },
  since: Date.now(),
}));

/** Adds a listener, called when what waits, or the progress of sending an answer, may have changed. */
export const onWaiting = changed.add;
export const tellWaiting = () => changed.tell();

export function startWhatWaits() {
  qv2.onApprovalsChanged(({ approvals }) => {
    const held = whatWaits();
    if (held.most === PAGE) takeApprovals(held, approvals);
    else void readApprovals(held).catch(() => {}); // the next change tries again
  });
  qv2.onAttentionChanged((attention) => takeAttention(whatWaits(), attention));
  onLocalWaiting(tellWaiting);
  onPlace('business', tellWaiting);
  whenSignedIn(readAtStart, { afterMainView: true });

  onDecisionUnderWay(tellWaiting);
  onApprovalDecided((id) => settleInConversation('approvals', id));
  onRequestEnded((id) => settleInConversation('requests', id));
  onQuestionEnded(({ id, mission_request_id }) => {
    const listed = whatWaits().questions.find(
      (one) => one.id === id || one.team_mission_input_request_id === (mission_request_id || null),
    );
    // settles the question even if it isn't listed yet: the platform's answer to an earlier read may still contain it
    if (listed || id) settleInConversation('questions', listed?.id ?? id);
  });
}

/** Reads what waits, since the main process's first update may have come before this page listened. */
function readAtStart() {
  if (businesses.ready && !isAllRead()) void readWhatWaits();
}

/**
 * The number on the bell and in the menu. The tray and the live team count for themselves, in
 * `windows/waiting-watcher.ts` and `live-team/waiting/waiting-list.ts`.
 */
export function waitingTotal(): number {
  const held = whatWaits();
  const open = (kind: Kind) => held[kind].filter(({ id }) => !held.settled[kind].has(id)).length;
  return localWaiting().count + open('approvals') + open('requests') + open('questions');
}

export function isAllRead(): boolean {
  const { read } = whatWaits();
  return read.approvals && read.attention;
}

/** Reads what waits. Approvals are read only until the main process has sent its own list. Never throws. */
export async function readWhatWaits(): Promise<void> {
  const own = qv2OfOpenBusiness();
  const held = whatWaits();
  held.failure = undefined;
  const readings = await Promise.allSettled([
    readAttention(own, held),
    held.read.approvals || readApprovals(held),
  ]);
  held.failure = readings.find((reading) => reading.status === 'rejected')?.reason;
  tellWaiting();
}

/** Reads the requests and questions, and once more if the main process has sent newer ones meanwhile. */
async function readAttention(own: BusinessCalls, held: WhatWaits) {
  const { requests } = held;
  const first = await own.attention();
  takeAttention(held, requests === held.requests ? first : await own.attention());
}

async function readApprovals(held: WhatWaits) {
  const { most } = held;
  const { approvals } = await qv2OfOpenBusiness().listApprovals('', lookupLanguage(), most);
  const isNewest = most === PAGE ? !held.read.approvals : most === held.most;
  if (isNewest) takeApprovals(held, approvals);
}

/** Adds the next page of approvals, if the platform lists so many. */
export async function readMoreApprovals() {
  const held = whatWaits();
  const most = held.most + PAGE;
  const { approvals = [] } = await qv2OfOpenBusiness().listApprovals('', lookupLanguage(), most);
  if (approvals.length > held.most) held.most = most;
  else held.further = 'later';
  takeApprovals(held, approvals);
}

/** Lists only the first page of approvals from now on. */
export function forgetFurtherPages() {
  const held = whatWaits();
  if (held.further || held.approvals.length > PAGE) held.further = 'next';
  held.approvals = held.approvals.slice(0, PAGE);
  held.most = PAGE;
  tellWaiting();
}

export function settle(held: WhatWaits, kind: Kind, ids: string[]) {
  for (const id of ids) {
    held.settled[kind].set(id, Date.now());
    settling.tell(id);
  }
}

export function dropSettled(held: WhatWaits, kinds: Kind[] = ['approvals', 'requests', 'questions']) {
  for (const kind of kinds) {
    const settled = held.settled[kind];
    Object.assign(held, { [kind]: held[kind].filter(({ id }) => !settled.has(id)) });
  }
}

function settleInConversation(kind: Kind, id: string) {
  settle(whatWaits(), kind, [id]);
  tellWaiting();
}

function takeApprovals(held: WhatWaits, approvals: PendingApproval[] = []) {
  held.further = approvals.length < held.most ? undefined : (held.further ?? 'next');
  held.approvals = approvals.map((approval) => ({ ...approval, id: approvalId(approval) }));
  held.read.approvals = true;
  took(held, ['approvals']);
}

function takeAttention(held: WhatWaits, { requests, questions }: Partial<Attention>) {
  held.requests = requests ?? [];
  held.questions = questions ?? [];
  held.read.attention = true;
  held.failure = undefined;
  took(held, ['requests', 'questions']);
}

/**
 * Forgets which items were settled long ago. Call this when the platform's latest items have arrived. `settled` maps
 * the id of each settled item to the time when it was settled.
 */
export function forgetOldSettled(settled: Map<string, number>) {
  for (const [id, at] of settled) if (Date.now() - at > ON_ITS_WAY_MS) settled.delete(id);
}

function took(held: WhatWaits, kinds: Kind[]) {
  for (const kind of kinds) forgetOldSettled(held.settled[kind]);
  dropSettled(held, kinds);
  tellWaiting();
}
