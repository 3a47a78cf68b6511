// The row of an action that was done on this computer, with a button to undo the action.
import { isUnderWay } from '../../../shared/under-way.ts';
import { ACTION_KINDS, factsOf, isActionKind } from '../../../../shared/action-kinds.ts';
import { cut } from '../../../../shared/cut.ts';
import type { ListedActivity } from '../../../../shared/records/activity.ts';
import type { WorkUndone } from '../../../../shared/records/work.ts';
import { kindPhrase, readableNodes } from '../../../approval-card/index.ts';
import { oneWrite, sayWhy } from '../../../controls/one-write.ts';
import { literal, panelRow, retire } from '../../../controls/panel-parts.ts';
import { secondClick } from '../../../controls/second-click.ts';
import { iconEl, type IconName } from '../../../look/icons.ts';
import { button, el } from '../../../shared/element.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2 } from '../../../shared/qv2.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { adviceText } from '../../../words/file-names.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { agentName } from '../../ground/place/index.ts';
import { rowTitle } from './row-title.ts';
import { statusLine } from './status-line.ts';

function iconOf(kind: string): IconName {
  if (kind === 'checkpoint_restore') return 'rewind';
  return isActionKind(kind) ? ACTION_KINDS[kind].icon : 'bolt';
}

/** The row of one action. `onChanged` is called when the owner has changed a file through this row. */
export function activityRow(first: ListedActivity, onChanged: () => void): LiveRow<ListedActivity> {
  let entry = first;
  const { id, at, kind, subject, saved_path } = entry;
  const { row, text, actions } = panelRow(iconEl(iconOf(kind), 16));
  text.append(rowTitle(() => whoAndWhat(entry), at));
  if (subject) text.append(subjectLine(kind, subject));
  const status = text.appendChild(el('p', 'panel-row-line'));

  function paintStatus(warning?: WordKey) {
    status.classList.toggle('warn', warning !== undefined);
    status.classList.toggle('bad', entry.status === 'failed' && !entry.outcome_unknown);
    localize(status, () => (warning ? t(warning) : statusLine(entry)));
  }
  paintStatus();

  if (saved_path)
    actions.append(
      button(
        'ghost',
        () => t('show_in_folder'),
        () => qv2.activityShow(saved_path),
      ),
    );
  const undo = entry.can_undo ? undoButton(id, paintStatus, onUndone) : undefined;
  if (undo) actions.append(undo);

  function onUndone() {
    update({ ...entry, can_undo: false, undone_at: new Date().toISOString() });
    onChanged();
  }

  function update(next: ListedActivity) {
    if (undo && !next.can_undo) retire(undo);
    if (entry.undone_at || !next.undone_at) return;
    entry = next;
    paintStatus();
  }
  return { row, update };
}

function whoAndWhat({ agent_id = '', agent_name, kind }: ListedActivity) {
  const who = agent_name || (agent_id && (agentName(agent_id) || agent_id));
  return who ? `${inOwnDirection(who)} · ${kindPhrase(kind)}` : kindPhrase(kind);
}

function subjectLine(kind: string, subject: string) {
  const line = el('p', 'activity-subject');
  const draw = (part: string) => {
    if (kind === 'control_session') return [el('bdi', '', () => withMode(part))];
    return [factsOf(kind)?.isProse ? el('bdi', '', part) : literal(part)];
  };
  line.append(...readableNodes(cut(subject, 300), draw));
  return line;
}

/**
 * Translates the beginning of the stored text about a control session, in which an agent controls a browser or the
 * whole computer. The text begins with "browser: " or "computer: ".
 */
const withMode = (subject: string) =>
  subject.replace(/^(browser|computer)(?=: )/, (mode) =>
    t(mode === 'browser' ? 'control_mode_browser' : 'control_mode_computer'),
  );

/** Undoes an action with one click. If that may lose the owner's work, the row warns, and a second click confirms. */
function undoButton(id: string, warn: (warning?: WordKey) => void, onUndone: () => void) {
  let warning: WordKey = 'activity_undo_changed';
  const control = el('button', 'activity-undo', () => t('undo'));
  const forced = secondClick(control, (armed) => {
    localize(control, () => t(armed ? 'activity_undo_force' : 'undo'));
    control.classList.toggle('danger', armed);
    warn(armed ? warning : undefined);
  });

  async function undo(force: boolean) {
    let answer: WorkUndone | undefined;
    await oneWrite(control, async () => (answer = await qv2.activityUndo(id, { force })), { marks: false });
    if (!answer) return;
    const undone = answer.ok && answer;
    if (undone && adviceText(undone)) sayWhy(control, () => adviceText(undone));
    if (answer.ok || answer.reason === 'already_undone') return onUndone();
    const { reason, detail } = answer;
    const ask = (question: WordKey) => {
      warning = question;
      forced.arm();
    };
    if (reason === 'changed_beside') return ask('work_undo_doubtful');
    if (reason === 'needed') return ask('work_undo_needed');
    if (reason === 'changed_since' && !force) return ask('activity_undo_changed');
    if (reason === 'io_error') return sayWhy(control, () => friendlyError(detail, 'err_file_unusable'));
    if (reason === 'disk_away' || reason === 'folder_gone')
      return sayWhy(control, () => t(`restore_refused_${reason}`));
    sayWhy(control, () => t(`undo_refused_${reason}`));
    retire(control);
  }

  control.onclick = (click) => {
    if (isUnderWay(control)) return;
    if (!forced.isArmed()) void undo(false);
    else if (forced.confirms(click)) void undo(true);
  };
  return control;
}
