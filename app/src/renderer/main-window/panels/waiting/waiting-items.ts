// The rows of all that waits for the owner: requests on this computer, approvals and questions.
import type { PendingApproval, WaitingQuestion } from '../../../../shared/records/waiting.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { shortAtFirst } from '../../../controls/short-at-first.ts';
import { plainAgentName } from '../../../shared/agent-name.ts';
import { el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t, tf } from '../../../words/lookup.ts';
import {
  approvalAgentId,
  approvalConversationId,
  approvalParts,
  isDecidedHere,
  revealApproval,
  statusLine,
  type Note,
} from '../../chat/cards/index.ts';
import { goToConversation } from '../../chat/conversations/index.ts';
import { localWaitingTitle, type localWaiting } from '../../ground/notices/index.ts';
import { agentName, stateOfVisit } from '../../ground/place/index.ts';
import { answerChoices, answerInConversation } from './answer-choices.ts';
import { decideInList, decisionControls, type Decision } from './list-decision.ts';
import { itemFrame, waitingRow, type Item } from './waiting-row.ts';
import { dropSettled, readMoreApprovals, settle, tellWaiting, whatWaits } from './what-waits.ts';

/** What is being sent, by the id of the row: kept here, because the list may be closed and reopened meanwhile. */
const underWay = stateOfVisit('business', () => ({
  decisions: new Map<string, Note>(),
  answers: new Set<string>(),
}));

/** One row for all approval cards that wait on this computer. It leads to the first of them. */
export function localItem(): Item<ReturnType<typeof localWaiting>> {
  const { element, text } = itemFrame('display', 'waiting-local');
  const row = waitingRow(() => qv2.approvalFocus());
  const draw = whenDifferent();
  text.append(row.element);
  return {
    element,
    paint: (waiting) =>
      draw(waiting, () => {
        const n = waiting.count - 1;
        const texts = [el('p', 'waiting-gist', localWaitingTitle)];
        if (n) texts.push(el('p', 'panel-row-line', () => tf('approval_waiting_more', { n })));
        row.show({ who: () => t('approval_title'), texts });
      }),
  };
}

export function approvalItem(): Item<PendingApproval> {
  let approval: PendingApproval;
  let said: Note | undefined;
  const { element, text } = itemFrame('shield', 'waiting-approval');
  const row = waitingRow(() => revealApproval(approval));
  const controls = decisionControls((decision) => decide(approval, decision));
  const draw = whenDifferent();
  text.append(row.element, controls.element);

  function paint(listed: PendingApproval) {
    approval = listed;
    const name = plainAgentName(approval._context?.agent?.name ?? '') || agentName(approvalAgentId(approval));
    const { title, detail } = approvalParts(approval);
    draw([name, title, detail, approval.created_at], () => {
      const texts = [shortAtFirst(title, 200, 'waiting-gist')];
      if (detail) texts.push(shortAtFirst(detail, 300, 'panel-row-line'));
      row.show({ who: name, time: approval.created_at, texts });
    });

    const note = underWay().decisions.get(approval.id);
    const isDecided = whatWaits().settled.approvals.has(approval.id);
    element.classList.toggle('resolved', isDecided);
    if (isDecided) controls.replace([]);
    else controls.disable(isDecidedHere(approval.id));
    if (note !== said) controls.say((said = note));
  }
  return { element, paint };
}

/**
 * The row below the approvals if more wait than are listed. While the owner clicks in a list, new rows come last. So
 * `showAnew` is called when the owner asks for more, which lets the new rows come in their usual order.
 */
export function furtherItem(showAnew: () => void): Item<'next' | 'later'> {
  const element = el('li', 'waiting-further');
  const status = statusLine();
  const more = busyButton('ghost tiny-btn', () => t('load_more'), showMore);
  const later = el('p', 'panel-row-line', () => t('waiting_more'));
  element.append(more, later, status.element);

  async function showMore() {
    const last = element.previousElementSibling;
    status.say();
    showAnew();
    try {
      await readMoreApprovals();
    } catch (failure) {
      return status.say({ words: () => friendlyError(failure), tone: 'bad' });
    }
    last?.nextElementSibling?.querySelector<HTMLElement>('.waiting-head')?.focus({ preventScroll: true });
  }
  return {
    element,
    paint(further) {
      more.hidden = further === 'later';
      later.hidden = !more.hidden;
    },
  };
}

function decide(approval: PendingApproval, decision: Decision) {
  const held = whatWaits();
  const { decisions } = underWay();
  const { id } = approval;
  const listed = { id, agentId: approvalAgentId(approval), conversationId: approvalConversationId(approval) };
  function say(note: Note) {
    decisions.set(id, note);
    tellWaiting();
  }
  return decideInList(listed, decision, {
    say,
    onDecided() {
      settle(held, 'approvals', [id]);
      say({ words: () => t('approval_sent') });
    },
  });
}

export function questionItem(): Item<WaitingQuestion> {
  let question: WaitingQuestion;
  let choices: HTMLElement | undefined;
  const { element, text } = itemFrame('message', 'waiting-question');
  const row = waitingRow(() => goToAsker(question));
  const [drawRow, drawChoices] = [whenDifferent(), whenDifferent()];
  text.append(row.element);

  function paint(listed: WaitingQuestion) {
    question = listed;
    const { id, bottom_line, requested_at: time } = question;
    const who = askedBy(question);
    const gist = bottom_line || question.question || '';
    drawRow([who, gist, time], () =>
      row.show({ who, time, texts: [shortAtFirst(gist, 280, 'waiting-gist')] }),
    );
    const isAnswering = underWay().answers.has(id);
    drawChoices([question.choices, question.options, isAnswering], () => {
      choices?.remove();
      choices = isAnswering ? undefined : answerChoices(question, (label) => answer(question, label));
      if (choices) text.append(choices);
    });
  }
  return { element, paint };
}

function askedBy({ agent_id = '', agent_name, team_mission, asking_agent_name: asker }: WaitingQuestion) {
  const name = agent_name || agentName(agent_id);
  return team_mission && asker && asker !== name ? `${name} · ${asker}` : name;
}

const goToAsker = ({ agent_id, conversation_id }: WaitingQuestion) =>
  goToConversation(agent_id ?? '', conversation_id ?? '');

/** Sends the answer and opens the conversation, which shows the result. */
async function answer(question: WaitingQuestion, label: string) {
  const held = whatWaits();
  const { answers } = underWay();
  answers.add(question.id);
  const isOver = await answerInConversation(question, label, () => goToAsker(question));
  answers.delete(question.id);
  if (isOver) settle(held, 'questions', [question.id]);
  dropSettled(held, ['questions']);
  tellWaiting();
  return isOver;
}
