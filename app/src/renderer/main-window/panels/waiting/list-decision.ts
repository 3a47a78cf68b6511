// Decides an approval from a row of a list: the two buttons, and what happens after the decision.
import { button, el } from '../../../shared/element.ts';
import { isDecidedBefore } from '../../../shared/unanswered.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { loadSidebar } from '../../chat/agents/index.ts';
import { decideAwayFromCard, isDecidedHere, statusLine, type Note } from '../../chat/cards/index.ts';
import { followApprovedRun } from '../../chat/run/index.ts';
import { businesses } from '../../ground/businesses/index.ts';
import { tellingAfterLeave } from '../../ground/layout/index.ts';
import { isOpen } from '../../ground/place/index.ts';
import { controlRow } from './waiting-row.ts';

export type Decision = 'approve' | 'reject';

interface Listed {
  id: string;
  agentId: string;
  conversationId?: string;
  /** The business of the approval, set only in a list with the approvals of all businesses. */
  businessId?: string;
  anyBusiness?: boolean;
}

interface Outcome {
  /** Shows a note in the row while the decision is being sent, and after a failure. */
  say(note: Note): void;
  onDecided(): void;
}

/**
 * The buttons "approve" and "reject", which a note replaces later. The row keeps its height, as the owner may already
 * be clicking in the next row.
 */
export function decisionControls(decide: (decision: Decision) => unknown) {
  const element = el('div', 'decision-line');
  const controls = controlRow();
  const status = statusLine();
  const choice = (className: string, decision: Decision) =>
    button(
      className,
      () => t(decision),
      () => decide(decision),
    );
  controls.replace([choice('primary', 'approve'), choice('', 'reject')]);
  element.append(controls.element, status.element);
  return { ...controls, element, say: status.say };
}

export async function decideInList(approval: Listed, decision: Decision, { say, onDecided }: Outcome) {
  const { id, agentId, conversationId, businessId, anyBusiness } = approval;
  if (isDecidedHere(id)) return;
  const tellAfterLeave = tellingAfterLeave();
  const sent = decideAwayFromCard(id, decision, { anyBusiness });
  say({ words: () => t('working') });
  try {
    const result = await sent;
    onDecided();
    if (decision === 'approve' && conversationId && isOpen(agentId, conversationId))
      followApprovedRun(result);
    // updates the sidebar, which shows the number of approvals at each agent
    if (!businessId || businessId === businesses.selected) void loadSidebar({ quiet: true });
  } catch (failure) {
    const isOver = isDecidedBefore(failure);
    if (isOver) onDecided();
    else tellAfterLeave(failure);
    say({ words: () => friendlyError(failure), tone: isOver ? 'ok' : 'bad' });
  }
}
