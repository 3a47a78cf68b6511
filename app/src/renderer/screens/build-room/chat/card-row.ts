// The card of one piece of work: short in the chat, complete in the work panel.
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { meter } from '../../../controls/meter.ts';
import { h } from '../../host/index.ts';
import { button } from '../../kits/making/index.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { Decision } from '../conversation/approvals.ts';
import { statusWord } from '../model/event-words.ts';
import { nameOf, type Result } from '../model/result.ts';
import { asksOwner } from '../model/status.ts';
import { buildView, canDecide, cardName, type Step, type WorkCard } from '../model/work-cards.ts';
import { clockOf, say } from '../parts.ts';
import type { Room } from '../room.ts';
import { t } from '../words.ts';

const STALE_MS = 60_000;

interface Around {
  room: Room;
  conversation: Conversation;
  showResult(result: Result): void;
  isShort: boolean;
}

const TONES: Record<string, string> = {
  failed: 'bad',
  error: 'bad',
  blocked: 'bad',
  rejected: 'bad',
  cancelled: 'bad',
  completed: 'ok',
  approved: 'ok',
  awaiting_approval: 'warn',
  attention: 'warn',
  completed_with_errors: 'warn',
};

/** Whether the work should be running, but its card hasn't been updated for a minute. */
const isStale = ({ terminal, status, updatedAt }: WorkCard) =>
  !terminal && !asksOwner(status) && !!serverMs(updatedAt) && Date.now() - serverMs(updatedAt) > STALE_MS;

export const cardRow =
  ({ room: { ctx, results }, conversation, showResult, isShort }: Around) =>
  (first: WorkCard): LiveRow<WorkCard> => {
    let card = first;
    let result: Result | undefined;
    const title = h('b.wr-card-title', { 'data-row-name': '' });
    const subject = h('span', { dir: 'auto', 'data-row-name': '' });
    const detail = h('span.ns-faint.ck-lines', { dir: 'auto' });
    const pill = h('span.ns-badge');
    const progress = meter(() => t('cr_wr_task_progress'));
    const time = h('span.ns-faint');
    const stale = h('span.ns-faint');
    const stepList = h('ul.wr-steps');
    const stepRows = rowsById<Step>(stepList, stepRow);
    const steps = h('details', { hidden: true }, h('summary.ns-faint', t('cr_wr_recent_steps')), stepList);
    const approve = decider('approve', 'primary', 'check');
    const reject = decider('reject', 'danger', 'close');
    const open = button('', () => result && showResult(result), { kind: 'plain', icon: 'external' });
    const openWord = open.appendChild(h('span'));
    const acts = h('.ns-row', approve.node, reject.node, open);
    const trouble = h('p.ck-error', { role: 'alert' });
    const node = h(
      'li.wr-card',
      h('.wr-card-head', h('.wr-card-words', title, subject, detail), pill),
      progress.element,
      time,
      stale,
      steps,
      acts,
      trouble,
    );

    function decider(decision: Decision, kind: 'primary' | 'danger', icon: string) {
      const word = h('span');
      const made = button(word, () => conversation.decide(card, decision), { kind, icon });
      return {
        node: made,
        show(current: Decision | undefined) {
          const isGoing = current === decision;
          const words = { approve: 'cr_wr_approving', reject: 'cr_wr_rejecting' } as const;
          say(word, t(isGoing ? words[decision] : `cr_wr_${decision}`));
          made.disabled = !!current && !isGoing; // the pressed button keeps the focus and shows its progress
        },
      };
    }

    let drawn = '';
    function update(next: WorkCard) {
      const decision = conversation.decisionOn(next);
      const isOld = isStale(next);
      const look = `${decision}${isOld}`;
      if (next === card && look === drawn) return;
      [card, drawn] = [next, look];
      draw(decision, isOld);
    }

    function draw(decision: Decision | undefined, isOld: boolean) {
      const asks = canDecide(card) || !!decision;
      const build = isShort ? buildView(card) : undefined;
      const status = card.status.toLowerCase() || 'unknown';
      const made = results.of(card).result;
      result = made && { ...made, title: made.title || build?.tab || nameOf(made, card.title) };
      if (isShort && asks) {
        say(title, t('cr_wr_approval_title'));
        say(subject, card.subject);
        say(detail, card.detail === card.subject ? '' : card.detail);
      } else {
        const usual = t(card.kind === 'approval' ? 'cr_wr_approval_title' : 'cr_wr_task_progress');
        say(title, build?.title || cardName(card) || usual);
        say(subject, '');
        say(detail, build ? build.detail : card.detail);
      }
      pill.className = `ns-badge ${isOld ? '' : (TONES[status] ?? 'accent')}`;
      say(
        pill,
        (isShort && asks) || (build && build.state !== 'troubled')
          ? ''
          : statusWord(isOld ? 'unknown' : status),
      );

      const isMoving = !card.terminal && !['waiting', 'blocked', 'attention'].includes(status);
      progress.element.hidden = !card.progress || !isMoving;
      progress.show(card.progress ?? 0);
      const clock = !isShort || isOld ? clockOf(card.updatedAt, ctx.lang) : '';
      say(time, clock && `${t('cr_wr_last_update')}: ${clock}`);
      say(stale, isOld ? t('cr_wr_stale') : '');
      steps.hidden = !!build || card.steps.length < 2;
      if (!steps.hidden)
        stepRows.show(card.steps.map((step, at) => ({ ...step, id: step.id || `step-${at}` })));

      for (const decide of [approve, reject]) {
        decide.node.hidden = !asks;
        decide.show(decision);
      }
      open.hidden = !result;
      say(openWord, t(build ? 'show' : 'cr_wr_open_result'));
      acts.hidden = !asks && !result;
      say(trouble, card.decisionError || card.pollError);
    }

    drawn = `${conversation.decisionOn(card)}${isStale(card)}`;
    draw(conversation.decisionOn(card), isStale(card));
    return { row: node, update };
  };

function stepRow(step: Step): LiveRow<Step> {
  return {
    row: h('li', h('b', step.title), step.detail && h('span.ns-faint', { dir: 'auto' }, step.detail)),
  };
}
