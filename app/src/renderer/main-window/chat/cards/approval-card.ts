// One card for each action in the open conversation that the platform does only after the owner's approval.
import type { BusinessCalls } from '../../../../shared/channels.ts';
import type { PendingApproval } from '../../../../shared/records/waiting.ts';
import type { RunEvent } from '../../../../shared/run-events.ts';
import { el } from '../../../shared/element.ts';
import { listeners } from '../../../shared/listeners.ts';
import { onOutdated } from '../../../shared/outdated.ts';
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
  approvalBelongsHere,
  approvalId,
  approvalParts,
  approvalTool,
  mayBeStanding,
} from '../../../approval-card/index.ts';
import {
  actionRow,
  cardButton,
  cardFrame,
  endCard,
  ignoreClicksBriefly,
  keepFocusInCard,
  nameCard,
  pointAt,
  removeCard,
  showCard,
  statusLine,
  type Note,
} from './card-frame.ts';
import { shortAtFirst } from '../../../controls/short-at-first.ts';

/** The platform lists at most this many, so a full list may leave out pending approvals. */
const fullList = 30;

type ApprovalCard = ReturnType<typeof approvalCard>;

/** Approvals decided in this window. An older list of the platform doesn't bring their cards back. */
const decidedHere = new Set<string>();
const visit = stateOfVisit('conversation', () => ({
  cards: new Map<string, ApprovalCard>(),
  readings: 0,
  sought: '',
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
    // the event holds only a preview: don't replace the full text from the list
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

/** Adds missing cards and removes those decided elsewhere. Never throws. */
async function refreshApprovals(): Promise<void> {
  if (!place.agentId) return;
  const askedIn = visit();
  const reading = ++askedIn.readings;
  const drawnBefore = [...askedIn.cards];
  const answer = await qv2OfOpenBusiness()
    .listApprovals(place.agentId, lookupLanguage())
    .catch(() => undefined);
  const listed = answer?.approvals;
  if (askedIn !== visit() || reading !== askedIn.readings || !Array.isArray(listed)) return;

  for (const approval of listed) if (approvalBelongsHere(approval, place.conversationId)) draw(approval);
  if (listed.length >= fullList) return;
  const pending = new Set(listed.map(approvalId));
  for (const [id, card] of drawnBefore) {
    if (pending.has(id) || decidedHere.has(id)) continue;
    removeCard(card.element);
    askedIn.cards.delete(id);
  }
}

/** Opens the conversation of the approval, and highlights the approval's card as soon as the card is drawn. */
export async function revealApproval(approval: {
  approval_id: string;
  agent_id: string;
  conversation_id: string;
}) {
  await goToConversation(approval.agent_id, approval.conversation_id);
  const drawn = visit().cards.get(approval.approval_id);
  if (drawn) pointAt(drawn.element);
  else visit().sought = approval.approval_id;
  await refreshApprovals();
}

function approvalIn({ metadata, tool }: RunEvent): PendingApproval {
  const id = String(metadata?.approval_id ?? '');
  return { id, tool, metadata: { tool: metadata?.tool, approval_preview: metadata?.approval_preview } };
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
  if (id === sought) pointAt(card.element);
}

function approvalCard(id: string, agentId: string) {
  const { card } = cardFrame('platform-approval', 'shield', () => t('approval_title'));
  card.dataset.approvalId = id;
  let tool = '';
  let shownWords = '';

  const body = el('div', 'card-body');
  const status = statusLine();
  const always = cardButton(
    'hidden',
    () => t('approve_always'),
    () => decide('approve', { standing: true }),
  );
  localize(always, () => t('approve_always_tip'), 'tip');
  const controls = el('fieldset');
  controls.append(
    actionRow(
      cardButton(
        'primary',
        () => t('approve'),
        () => decide('approve'),
      ),
      always,
      cardButton(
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
    ignoreClicksBriefly(card);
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
    if (decision === 'approve' && conversationId && isOpen(agentId, conversationId))
      followApprovedRun(result);
    if (!standing) return;
    const note = await saveRule(own, tool, agentId);
    status.say(note);
    // the card may be gone by now; the activity line then shows the failure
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
