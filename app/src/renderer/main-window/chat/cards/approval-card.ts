// One card for each action in the open conversation that the platform does only after the owner's approval.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import { newest } from '../../../../shared/late-answers.ts';
import type { PendingApproval } from '../../../../shared/records/waiting.ts';
import { approvalIn } from '../../../../shared/run-events.ts';
import { button, el } from '../../../shared/element.ts';
import { listeners } from '../../../shared/listeners.ts';
import { onOutdated } from '../../../shared/outdated.ts';
import { ownerWaits } from '../../../shared/owner-waits.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { isDecidedBefore } from '../../../shared/unanswered.ts';
import { localize } from '../../../words/bound-texts.ts';
import { friendlyError, readFailure } from '../../../words/failure-sentences.ts';
import { lookupLanguage, t } from '../../../words/lookup.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { agentName, isOpen, stateOfVisit, place, whenOpened, whenSettled } from '../../ground/place/index.ts';
import { goToConversation } from '../conversations/index.ts';
import { followApprovedRun, onRunEvent, sayAside, setActivity } from '../run/index.ts';
import {
  approvalAgentId,
  approvalBelongsHere,
  approvalConversationId,
  approvalId,
  approvalParts,
  approvalTool,
  mayBeStanding,
} from '../../../approval-card/index.ts';
import {
  actionRow,
  cardFrame,
  endCard,
  keepFocusInCard,
  nameCard,
  noteCardsMove,
  pointAt,
  removeCard,
  showCard,
  statusLine,
  type Note,
} from './card-frame.ts';
import { shortAtFirst } from '../../../controls/short-at-first.ts';

/** How many approvals of an agent are read at first, and how many if that list is full. */
const USUAL_MOST = 100;
const LARGEST_MOST = 1000;
/** How many cards a conversation shows at first. Each decision brings the next one. */
const MOST_CARDS = 30;

type ApprovalCard = ReturnType<typeof approvalCard>;

/** Approvals decided in this window. An older list of the platform doesn't bring their cards back. */
const decidedHere = new Set<string>();
const visit = stateOfVisit('conversation', () => ({
  cards: new Map<string, ApprovalCard>(),
  beginReading: newest(),
  /** The approval that the owner has asked to see. `hasWaited` tells whether they have pressed nothing since. */
  sought: undefined as { approval: PendingApproval; hasWaited(): boolean } | undefined,
  /** True if some approvals of this conversation have no card yet, because there are too many. */
  hasMore: false,
}));

const decided = listeners<string>();

/** Adds a listener, called with the id of an approval that was decided on its card. */
export const onApprovalDecided = decided.add;

const sending = listeners();

/** Adds a listener, called when a decision is sent from a card, and when sending fails. */
export const onDecisionUnderWay = sending.add;
export const isDecidedHere = (id: string) => decidedHere.has(id);

/** Approves or rejects from another view than the card, and removes the card. Check `isDecidedHere` first. */
export async function decideAwayFromCard(
  id: string,
  decision: 'approve' | 'reject',
  { anyBusiness = false } = {},
) {
  decidedHere.add(id);
  visit().cards.get(id)?.rest(true);
  try {
    const result = await qv2OfOpenBusiness().decideApproval(id, decision, '', anyBusiness);
    const card = visit().cards.get(id);
    if (card) removeCard(card.element);
    visit().cards.delete(id);
    return result;
  } catch (failure) {
    decidedHere.delete(id);
    visit().cards.get(id)?.rest(false);
    throw failure;
  } finally {
    void refreshApprovals();
  }
}

export function startApprovals() {
  whenOpened.fill('approvals', () => void refreshApprovals());
  whenSettled.fill('approvals', () => void refreshApprovals());
  onRunEvent('approval_requested', (event, { restored }) => {
    if (restored) return void refreshApprovals();
    setActivity('');
    const approval = approvalIn(event);
    // the event holds only a preview, which must not replace the full text that a card has from the platform's list
    if (!visit().cards.has(approvalId(approval))) draw(approval);
    if (!approvalTool(approval) || !approval.metadata?.approval_preview) void refreshApprovals();
  });
  // removes the cards of approvals that were decided on a phone or by a colleague
  qv2.onApprovalsChanged(({ approvals }) => {
    const pending = new Set(approvals.map(approvalId));
    const isGone = (id: string) => !pending.has(id) && !decidedHere.has(id);
    if ([...visit().cards.keys()].some(isGone)) void refreshApprovals();
  });
  onOutdated(() => void refreshApprovals());
  // reads the approvals again, because the platform writes their texts in the window's language
  window.addEventListener('desktop-language-change', () => visit().cards.size && void refreshApprovals());
}

const notRead = { listed: undefined, isWhole: false };

/** Adds missing cards and removes those decided elsewhere. Never throws. */
async function refreshApprovals(): Promise<void> {
  if (!place.agentId) return;
  const askedIn = visit();
  const isWanted = askedIn.beginReading();
  const drawnBefore = [...askedIn.cards];
  const { listed, isWhole } = await readApprovals(place.agentId).catch(() => notRead);
  if (askedIn !== visit() || !isWanted() || !Array.isArray(listed)) return;

  const here = listed.filter(
    (approval) =>
      approvalBelongsHere(approval, place.conversationId) && !decidedHere.has(approvalId(approval)),
  );
  askedIn.hasMore = here.length > MOST_CARDS;
  here.slice(0, MOST_CARDS).forEach(draw);
  drawSought(here, isWhole);
  if (!isWhole) return;
  const pending = new Set(listed.map(approvalId));
  for (const [id, card] of drawnBefore) {
    if (pending.has(id) || decidedHere.has(id)) continue;
    removeCard(card.element);
    askedIn.cards.delete(id);
  }
}

/**
 * The agent's pending approvals, and whether this list is surely complete: the platform may list fewer than asked for.
 */
async function readApprovals(agentId: string) {
  const own = qv2OfOpenBusiness();
  const read = (most: number) => own.listApprovals(agentId, lookupLanguage(), most);
  const { approvals: first } = await read(USUAL_MOST);
  if (!first || first.length < USUAL_MOST) return { listed: first, isWhole: true };
  const { approvals: listed = first } = await read(LARGEST_MOST).catch(() => ({ approvals: first }));
  return { listed, isWhole: listed.length > USUAL_MOST && listed.length < LARGEST_MOST };
}

/**
 * Draws the card that the owner has asked to see, even if it isn't among the first `MOST_CARDS` or on an incomplete
 * list.
 */
function drawSought(here: PendingApproval[], isWhole: boolean) {
  const { cards, sought } = visit();
  const id = sought && approvalId(sought.approval);
  if (!id || cards.has(id)) return;
  const approval = here.find((one) => approvalId(one) === id) ?? (isWhole ? undefined : sought.approval);
  if (approval) draw(approval);
}

/**
 * Opens the conversation of the approval, and highlights the approval's card as soon as the card is drawn. If more
 * approvals wait than the platform lists, the card is drawn from `approval`.
 */
export async function revealApproval(approval: PendingApproval, hasWaited = ownerWaits()) {
  await goToConversation(approvalAgentId(approval), approvalConversationId(approval));
  const drawn = visit().cards.get(approvalId(approval));
  if (drawn) pointAt(drawn.element, hasWaited());
  else visit().sought = { approval, hasWaited };
  await refreshApprovals();
}

function draw(approval: PendingApproval) {
  const id = approvalId(approval);
  if (!id || decidedHere.has(id)) return;
  const { cards, sought } = visit();
  const known = cards.get(id);
  const card = known ?? approvalCard(id, place.agentId);
  card.describe(approval);
  if (known) return;
  cards.set(id, card);
  showCard(card.element);
  if (sought && id === approvalId(sought.approval)) pointAt(card.element, sought.hasWaited());
}

function approvalCard(id: string, agentId: string) {
  const { card } = cardFrame('platform-approval', 'shield', () => t('approval_title'));
  card.dataset.approvalId = id;
  let tool = '';
  let shownWords = '';

  const body = el('div', 'card-body');
  const status = statusLine();
  const always = button(
    'hidden',
    () => t('approve_always'),
    () => decide('approve', { standing: true }),
  );
  localize(always, () => t('approve_always_tip'), 'tip');
  const controls = el('fieldset');
  controls.append(
    actionRow(
      button(
        'primary',
        () => t('approve'),
        () => decide('approve'),
      ),
      always,
      button(
        'card-refusal',
        () => t('reject'),
        () => decide('reject'),
      ),
    ),
  );
  card.append(body, status.element, controls);

  /** Writes the card's text. Called again when the platform's list has more details than the event. */
  function describe(approval: PendingApproval) {
    tool = approvalTool(approval) || tool;
    always.classList.toggle('hidden', !mayBeStanding(tool));
    const { title, detail } = approvalParts(approval);
    if (shownWords === title + detail) return;
    shownWords = title + detail;
    noteCardsMove(card);
    nameCard(card, agentName(agentId), () => title);
    body.replaceChildren(shortAtFirst(title, 280, 'card-gist'));
    if (detail) body.append(shortAtFirst(detail, 1000, 'card-detail'));
  }

  async function decide(decision: 'approve' | 'reject', { standing = false } = {}) {
    const { conversationId } = place;
    const own = qv2OfOpenBusiness();
    decidedHere.add(id);
    sending.tell();
    keepFocusInCard(card);
    controls.disabled = true;
    status.say();
    let result;
    try {
      result = await own.decideApproval(id, decision, '');
    } catch (failure) {
      if (isDecidedBefore(failure)) {
        controls.remove();
        status.say({ words: () => friendlyError(failure), tone: 'ok' });
        endCard(card);
        return decided.tell(id);
      }
      decidedHere.delete(id);
      sending.tell();
      controls.disabled = false;
      if (!card.isConnected && place.agentId === agentId) void refreshApprovals();
      // the platform no longer has this approval: without a notice, the owner would think that the decision counted
      if (readFailure(failure).status === 404) sayAside(() => t('seen_gone'));
      return status.say({ words: () => friendlyError(failure), tone: 'bad' });
    }
    controls.remove();
    status.say({ words: () => t('approval_sent'), tone: 'ok' });
    endCard(card);
    decided.tell(id);
    if (visit().hasMore) void refreshApprovals();
    if (decision === 'approve' && conversationId && isOpen(agentId, conversationId))
      followApprovedRun(result);
    if (!standing) return;
    const note = await saveRule(own, tool, agentId);
    status.say(note);
    // the card may be gone by now; the line under the conversation then shows the failure
    if (note.tone === 'bad' && !card.isConnected) sayAside(note.words);
  }

  return { element: card, describe, rest: (rests: boolean) => void (controls.disabled = rests) };
}

/** Saves the "always allow" rule. Call it after the approval: a failed approval must leave no rule. */
async function saveRule(own: BusinessCalls, tool: string, agentId: string): Promise<Note> {
  try {
    await own.settingsAddAutoApprove({ tool, scope: 'agent', agentId });
    return { words: () => t('approve_always_saved'), tone: 'ok' };
  } catch {
    return { words: () => t('approve_always_failed'), tone: 'bad' };
  }
}
