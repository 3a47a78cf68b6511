// A restore point's row. Its first click counts what a restore would do, the second does it.
import type {
  CheckpointSummary,
  RestorePreview,
  RestoreRefusal,
} from '../../../../shared/records/restore.ts';
import { withUnseenSpelled } from '../../../../shared/unseen-marks.ts';
import { oneWrite, sayWhy } from '../../../controls/one-write.ts';
import { literal, panelRow, retire } from '../../../controls/panel-parts.ts';
import { secondClick } from '../../../controls/second-click.ts';
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2 } from '../../../shared/qv2.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t } from '../../../words/lookup.ts';
import { heldText, previewText, resultText } from './restore-words.ts';
import { rowTitle } from './row-title.ts';

/** `onChanged` is told after a restore, which leaves a row in the log and a point of its own. */
export function restorePointRow(point: CheckpointSummary, onChanged: () => void): LiveRow<CheckpointSummary> {
  const { row, text, actions } = panelRow(iconEl('clock', 16));
  const folder = el('p');
  folder.append(literal(withUnseenSpelled(point.folder)));
  const status = el('p', 'panel-row-line', () => whatItHolds(point));
  text.append(
    rowTitle(() => whose(point), point.at),
    folder,
    status,
  );
  if (!point.covered) return { row };

  status.role = 'status';
  const control = actions.appendChild(el('button', 'restore-button', () => t('restore_point_restore')));
  const step = secondClick(control, (armed) => {
    localize(control, () => t(armed ? 'restore_point_confirm' : 'restore_point_restore'));
    control.classList.toggle('danger', armed);
    if (!armed) say(() => whatItHolds(point));
  });

  function say(words: () => string, tone: '' | 'warn' | 'bad' = '') {
    status.className = `panel-row-line ${tone}`;
    localize(status, words);
  }

  function refuse({ reason }: RestoreRefusal) {
    step.disarm();
    say(() => t(`restore_refused_${reason}`), 'bad');
    retire(control);
  }

  function announce(preview: RestorePreview | RestoreRefusal) {
    if (!preview.ok) return refuse(preview);
    step.arm();
    if (status.textContent !== previewText(preview)) say(() => previewText(preview), 'warn');
  }

  async function firstStep() {
    const preview = await qv2.checkpointPreview(point.id);
    // only leaving the button disarms it, so it is never armed behind the owner's back
    if (control === document.activeElement) announce(preview);
  }

  async function secondStep() {
    const result = await qv2.checkpointRestore(point.id).finally(onChanged);
    if ('reason' in result) return refuse(result);
    say(() => resultText(result), result.ok ? 'warn' : 'bad');
    // what could not be put back may be tried again
    if (result.ok) retire(control);
  }

  control.onclick = (click) => {
    if (control.ariaBusy) return;
    if (!step.isArmed()) void oneWrite(control, firstStep, { marks: false });
    else if (step.confirms(click)) void oneWrite(control, secondStep, { marks: false });
  };

  /** An agent has done something, so the numbers that the second click stands for may have changed. */
  async function countAgain() {
    try {
      const preview = await qv2.checkpointPreview(point.id);
      if (step.isArmed()) announce(preview);
    } catch (failure) {
      if (!step.isArmed()) return;
      step.disarm();
      sayWhy(control, () => friendlyError(failure));
    }
  }
  return { row, update: () => void (step.isArmed() && countAgain()) };
}

function whose({ reason, agent_name }: CheckpointSummary) {
  return reason.startsWith('undo restore') ? t('restore_point_own') : agent_name || t('perm_an_agent');
}

function whatItHolds(point: CheckpointSummary) {
  const { covered, skipped } = point;
  if (covered) return heldText(point);
  return t(skipped === 'too_large' ? 'restore_point_too_large' : 'restore_point_not_taken');
}
