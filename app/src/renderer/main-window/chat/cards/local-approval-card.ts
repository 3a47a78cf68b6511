// A card that asks the owner to allow what an agent wants to do on this computer, in the conversation of that agent. If
// several requests wait, only the first has a card. While the main window can't show cards, a small window in the
// corner of the screen shows the same card. The main process decides whether an answer counts.
import { ARM_DELAY_MS, type ApprovalCard, type ApprovalState } from '../../../../shared/records/approval.ts';
import type { RememberOption } from '../../../../shared/records/permission.ts';
import {
  answerControls,
  cardPieces,
  offersOf,
  rememberLabel,
  sentence,
  waitsLine,
} from '../../../approval-card/index.ts';
import { $, el } from '../../../shared/element.ts';
import { ownerWaits } from '../../../shared/owner-waits.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { localize } from '../../../words/bound-texts.ts';
import { joined } from '../../../words/figures.ts';
import { tf } from '../../../words/lookup.ts';
import { programName } from '../../../words/program-names.ts';
import { noteCardInSight } from '../../ground/notices/index.ts';
import { onPlace } from '../../ground/place/index.ts';
import { goToConversation } from '../conversations/index.ts';
import { belongsHere, type Asker } from './belongs-here.ts';
import { cardFrame, keepFocusInCard, pointAt, removeCard, showCard } from './card-frame.ts';

let queue: ApprovalState = { item: null, waiting: 0 };
let drawn: ReturnType<typeof draw> | undefined;
let sight: IntersectionObserver;

/** Tells the main process that this window shows the cards. Until then a small window in the screen's corner does. */
export function startLocalApprovals() {
  sight = new IntersectionObserver(
    (seen) =>
      noteCardInSight(seen.findLast(({ target }) => target === drawn?.element)?.isIntersecting ?? false),
    // a card with only its edge in view doesn't count as seen
    { root: $('messages'), rootMargin: '-32px 0px' },
  );
  qv2.onApprovalUpdate(setQueue);
  onPlace('entered', paint);
  onPlace('named', paint);
  qv2.approvalHost().then(
    (state) => state && setQueue(state),
    (failure: unknown) => console.error('Cards stay in the corner', failure),
  );
}

/** Opens the conversation that asked and highlights its card. */
export async function revealLocalCard({ agent_id, conversation_id }: Asker) {
  const hasWaited = ownerWaits();
  await goToConversation(agent_id, conversation_id);
  const takesFocus = hasWaited();
  if (drawn) pointAt(drawn.element, takesFocus);
}

function setQueue(state: ApprovalState) {
  queue = state;
  paint();
}

/**
 * Shows the first pending request if it belongs to the open conversation. A shown card isn't redrawn: the owner may be
 * reading it.
 */
function paint() {
  const { item, waiting } = queue;
  const wanted = item && belongsHere(item) ? item : undefined;
  if (drawn && (drawn.id !== wanted?.id || !drawn.element.isConnected)) {
    sight.disconnect();
    removeCard(drawn.element);
    drawn = undefined;
    noteCardInSight(false);
  }
  if (!wanted) return;
  drawn ??= draw(wanted);
  drawn.waits.show(wanted);
  localize(drawn.more, () => (waiting ? tf('perm_more_waiting', { n: waiting }) : ''));
}

function draw(asked: ApprovalCard) {
  const { card, head } = cardFrame('local-card', 'shield', () => sentence(asked));
  const more = head.appendChild(el('span', 'card-aside'));
  // the buttons are locked for a moment after the card appears, even if the request is older than that
  const armed_at = Math.max(asked.armed_at, Date.now() + ARM_DELAY_MS);
  const controls = answerControls({ ...asked, armed_at }, offersOf(asked, labelOf));
  controls.element.addEventListener(
    'click',
    () => controls.element.matches(':disabled') && keepFocusInCard(card),
  );

  const waits = waitsLine();
  waits.show(asked);
  card.append(...cardPieces(asked), waits.element, controls.element);
  showCard(card);
  sight.observe(card);
  return { id: asked.id, element: card, more, waits };
}

/** The label of a choice for "always allow". For running an AI program, it names the program and its access. */
function labelOf(option: RememberOption) {
  if (option.type === 'folder' || option.rule.kind !== 'agent_run') return rememberLabel(option);
  const [program = '', access] = option.rule.pattern.split(':');
  return { words: () => tf('perm_remember_kind', { kind: joined(programName(program), access) }) };
}
