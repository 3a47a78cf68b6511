// A group of steps, folded to one line that counts them. The list of steps is drawn only when the owner unfolds it.
import { el } from '../../../shared/element.ts';
import { minutesAndSeconds } from '../../../shared/platform-time.ts';
import { localize } from '../../../words/bound-texts.ts';
import { t, tf } from '../../../words/lookup.ts';
import { stepsOf, type Entry, type Step, type StepGroup } from './step-groups.ts';
import { stepWords } from './step-labels.ts';
import { changeCard, foldMark, thoughtRow } from './thoughts-and-changes.ts';

export interface StepsBlock {
  readonly group: StepGroup;
  readonly element: HTMLDetailsElement;
  /** Call this after changing the group. The block stays unfolded if the owner has unfolded it. */
  paint(): void;
}

export function stepsBlock(group: StepGroup): StepsBlock {
  const element = el('details', 'work-steps');
  const head = el('summary');
  const title = el('bdi', 'ws-title');
  const failed = el('span', 'ws-failed');
  const time = el('span', 'ws-time');
  const list = el('div', 'ws-list');
  const drawn = new Map<Entry, HTMLElement>();

  function paint() {
    const steps = stepsOf(group);
    const failures = steps.filter(({ status }) => status === 'error').length;
    element.classList.toggle('live', group.live);
    element.classList.toggle('has-error', failures > 0);
    localize(
      title,
      () => group.note || (steps.length === 1 ? t('steps_one') : tf('steps_done', { n: steps.length })),
    );
    if (failures)
      localize(failed, () => (failures === 1 ? t('steps_failed_one') : tf('steps_failed', { n: failures })));
    time.textContent = minutesAndSeconds(group.ms);
    if (element.open) paintList();
  }

  function paintList() {
    for (const entry of group.entries) {
      const row = drawn.get(entry) ?? list.appendChild(entryRow(entry));
      drawn.set(entry, row);
      if (entry.kind === 'step' && !row.classList.contains(entry.status)) paintStep(row, entry);
    }
  }

  head.append(el('span', 'ws-pulse'), title, failed, time, foldMark());
  element.append(head, list);
  // paints on the click, because the `toggle` event comes later: the group would be open but empty for a frame
  head.addEventListener('click', paintList);
  paint();
  return { group, element, paint };
}

function entryRow(entry: Entry): HTMLElement {
  if (entry.kind === 'thought') return thoughtRow(entry.text, entry.ms);
  return entry.kind === 'change' ? changeCard(entry.change) : el('div');
}

function paintStep(row: HTMLElement, { status, event }: Step) {
  row.className = `ws-row ${status}`;
  row.replaceChildren(
    el('span', status === 'running' ? 'ws-mark spinner' : 'ws-mark'),
    el('bdi', 'ws-label', () => stepWords(event)),
  );
}
