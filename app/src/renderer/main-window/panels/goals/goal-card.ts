import { shortened } from '../../../../shared/cut.ts';
import type { Goal, Written } from '../../../../shared/records/panel.ts';
import { meter } from '../../../controls/meter.ts';
import { actionButton, askingButton, panelCard, runNowButton } from '../../../controls/panel-card.ts';
import { retire } from '../../../controls/panel-parts.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { t } from './words.ts';

/** The calls for the goals of the open business or of an agent. Only an agent's goals can be run and removed. */
export interface GoalLayer {
  /** Reads the goals again, since agents change their progress too. */
  read(): Promise<Goal[]>;
  create(goal: Written<Goal>): Promise<unknown>;
  change(id: string, patch: Written<Goal>): Promise<unknown>;
  run?(id: string): Promise<unknown>;
  remove?(id: string): Promise<unknown>;
}

const progressOf = (goal: Goal) => Number(goal.progress) || 0;
const withinBar = (percent: number) => Math.min(100, Math.max(0, percent));

export function goalCard(
  goal: Goal,
  { read, change, run, remove }: GoalLayer,
  readAgain: () => Promise<void>,
): LiveRow<Goal> {
  const bar = meter(() => t('goal_progress'));
  const { row, actions, show } = panelCard(bar.element);

  let lastChange: Promise<unknown> = Promise.resolve();

  /** Sends one change after the other. Each change starts from the current progress, which agents may have changed. */
  function send(patch: () => Promise<Written<Goal>>) {
    const sent = lastChange.then(async () => {
      const changes = await patch();
      await change(goal.id, changes);
      goal = { ...goal, ...changes }; // keeps the change even if reading the goals fails
    });
    lastChange = sent.catch(() => {});
    return sent.then(readAgain);
  }
  function step(text: string, points: number) {
    async function patch() {
      const now = (await read()).find(({ id }) => id === goal.id) ?? goal;
      return { progress: withinBar(progressOf(now) + points) };
    }
    const button = actionButton('', text, () => send(patch));
    button.dir = 'ltr';
    return button;
  }

  const forward = step('+10%', 10);
  const finish = actionButton(
    '',
    () => t('mark_done'),
    () => send(async () => ({ status: 'done' })),
  );
  const runNow = run && runNowButton(() => lastChange.then(() => run(goal.id)), readAgain);
  actions.append(step('-10%', -10), forward);
  if (runNow) actions.append(runNow.button);
  if (remove) {
    actions.append(
      askingButton(
        'ghost',
        () => t('remove'),
        () => t('goal_remove_ask'),
        () => remove(goal.id).then(readAgain),
      ),
    );
  }

  function update(latest: Goal) {
    goal = latest;
    const isDone = goal.status === 'done';
    show({
      icon: isDone ? 'check' : 'target',
      title: goal.title || goal.id,
      standing: `${progressOf(goal)}%`,
      about: shortened(goal.objective, 240),
    });
    row.classList.toggle('goal-done', isDone);
    bar.show(withinBar(progressOf(goal)));
    if (isDone) retire(finish);
    else if (!finish.parentNode) forward.after(finish);
    runNow?.renew();
  }
  return { row, update };
}
