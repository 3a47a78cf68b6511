// All work of the conversation: its plan, the tasks given to other agents, and cards for approvals, jobs and results.
import { rowsById, type LiveRow } from '../../../shared/rows-by-id.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { badge, fill, h } from '../../host/index.ts';
import { button } from '../../kits/making/index.ts';
import { cardRow } from '../chat/card-row.ts';
import type { Conversation } from '../conversation/conversation.ts';
import type { Assignment, Workspace } from '../conversation/workspace.ts';
import { shownCards, type WorkCard } from '../model/work-cards.ts';
import { say } from '../parts.ts';
import type { Room } from '../room.ts';
import type { RoomActions } from '../room-actions.ts';
import { t, type RoomWord } from '../words.ts';

export function activityView(room: Room, conversation: Conversation, actions: RoomActions) {
  const { state } = conversation;
  const unavailable = h('p.ck-warn', { role: 'status' });
  const plan = h('div');
  const heading = h('h3', t('cr_wr_wb_assignments'));
  const team = h('ul.wr-cards');
  const assignments = rowsById<Assignment>(team, (assignment) => assignmentRow(assignment, actions));
  const list = h('ul.wr-cards');
  const cards = rowsById<WorkCard>(
    list,
    cardRow({ room, conversation, showResult: actions.showResult, isShort: false }),
  );
  const empty = h('p.empty', t('cr_wr_empty_panel'));
  const onPlanChange = whenDifferent();

  return {
    node: h('.wr-panel-page', unavailable, plan, heading, team, list, empty),
    paint() {
      const { workspace } = state;
      say(unavailable, workspace?.unavailable.length ? t('cr_wr_wb_unavailable') : '');
      onPlanChange(workspace?.plan, () => fill(plan, workspace?.plan && planCard(workspace.plan)));
      assignments.show(workspace?.assignments ?? []);
      heading.hidden = team.hidden = !workspace?.assignments.length;
      const shown = shownCards(state.cards);
      cards.show(shown);
      empty.hidden = !!shown.length || !!workspace?.plan || !!workspace?.assignments.length;
    },
  };
}

const STEP_ICONS: Record<string, string> = { done: '✓', doing: '●', blocked: '!' };
const STEP_WORDS: Record<string, RoomWord> = {
  done: 'cr_wr_as_completed',
  doing: 'cr_wr_as_working',
  blocked: 'w:agentProgress.status.blocked',
};

const planCard = ({ title, done, total, steps }: NonNullable<Workspace['plan']>) =>
  h(
    'section.wr-card',
    h('.wr-card-head', h('b', { dir: 'auto' }, title || t('cr_wr_wb_plan')), badge(`${done}/${total}`)),
    h(
      'ol.wr-plan',
      steps.map((step) =>
        h(
          'li',
          { class: step.status },
          h(
            'span.wr-plan-mark',
            { role: 'img', ariaLabel: t(STEP_WORDS[step.status] ?? 'cr_wr_as_waiting') },
            STEP_ICONS[step.status] ?? '○',
          ),
          h('span', { dir: 'auto' }, step.title),
        ),
      ),
    ),
    h('p.ns-faint', t('cr_wr_wb_note')),
  );

const ASSIGNMENT_WORDS: Record<string, RoomWord> = {
  waiting: 'cr_wr_as_waiting',
  working: 'cr_wr_as_working',
  input_required: 'cr_wr_as_input',
  preparing_answer: 'cr_wr_as_preparing',
  needs_attention: 'cr_wr_st_attention',
  stopped: 'cr_wr_as_stopped',
  completed: 'cr_wr_as_completed',
};
const NEEDS_HELP = ['needs_attention', 'input_required', 'unknown', 'stopped'];
const LONGEST_TITLE = 180;

/** The first line of a goal that has text, shortened. */
function goalTitle(goal: string): string {
  const line =
    goal
      .split('\n')
      .find((one) => one.trim())
      ?.trim() ?? goal;
  return line.length > LONGEST_TITLE ? `${line.slice(0, LONGEST_TITLE)}…` : line;
}

function assignmentRow(first: Assignment, { compose }: RoomActions): LiveRow<Assignment> {
  let assignment = first;
  const title = h('b', { dir: 'auto', 'data-row-name': '' });
  const pill = h('span.ns-badge');
  const whole = h('p.ck-lines', { dir: 'auto' });
  const details = h('details', h('summary.ns-faint', t('details')), whole);
  const word = h('span');
  const ask = button(word, write, { kind: 'plain', small: true });
  const needsHelp = () => NEEDS_HELP.includes(assignment.status);

  function write() {
    compose(
      t(needsHelp() ? 'cr_wr_wb_investigate' : 'cr_wr_wb_steer', { title: goalTitle(assignment.goal) }),
    );
  }

  function update(next: Assignment) {
    assignment = next;
    const { goal, status } = next;
    say(title, goalTitle(goal));
    say(whole, goal);
    details.hidden = goal === goalTitle(goal);
    say(pill, t(ASSIGNMENT_WORDS[status] ?? 'cr_wr_as_unknown'));
    pill.className = `ns-badge ${needsHelp() ? 'warn' : status === 'completed' ? 'ok' : 'accent'}`;
    say(word, t(needsHelp() ? 'cr_wr_wb_help' : 'cr_wr_wb_update'));
    ask.hidden = status === 'completed';
  }
  update(first);
  return { row: h('li.wr-card', h('.wr-card-head', title, pill), details, h('.ns-row', ask)), update };
}
