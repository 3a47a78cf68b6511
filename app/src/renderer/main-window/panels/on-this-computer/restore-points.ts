import type {
  CheckpointSummary,
  PlannedFile,
  RestorePreview,
  RestoreRefusal,
} from '../../../../shared/records/restore.ts';
import { withUnseenSpelled } from '../../../../shared/unseen-marks.ts';
import { oneWrite } from '../../../controls/one-write.ts';
import { literal, panelRow, retire } from '../../../controls/panel-parts.ts';
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { qv2 } from '../../../shared/qv2.ts';
import type { LiveRow } from '../../../shared/rows-by-id.ts';
import { inUseText } from '../../../words/file-names.ts';
import { t } from '../../../words/lookup.ts';
import { askBeforeRestore } from './restore-question.ts';
import { heldText, nothingText, resultText } from './restore-words.ts';
import { rowTitle } from './row-title.ts';

/** The row of a restore point. `onChanged` is called after a restore, which adds a log entry and a restore point. */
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

  function say(words: () => string, tone: '' | 'warn' | 'bad' = '') {
    status.className = `panel-row-line ${tone}`;
    localize(status, words);
  }

  function refuse(refusal: RestoreRefusal) {
    if (refusal.reason === 'in_use') return say(() => inUseText(refusal.in_use), 'warn');
    if (refusal.reason === 'disk_away') return say(() => t('restore_refused_disk_away'), 'warn');
    const { reason } = refusal;
    say(() => t(`restore_refused_${reason}`), 'bad');
    retire(control);
  }

  async function restore(id = point.id) {
    const isUndo = id !== point.id;
    async function previewWith(kept: string[]): Promise<RestorePreview | RestoreRefusal> {
      const answer = await qv2.checkpointPreview(id, kept);
      return answer.ok ? { ...answer, files: answer.files.map(stayingIfNewer) } : answer;
    }
    const preview = await previewWith([]);
    if (!preview.ok) return refuse(preview);
    const isMore = preview.lost ?? preview.changed_elsewhere;
    if (!preview.files.length) return say(() => nothingText(preview), isMore ? 'warn' : '');
    if (preview.in_use) return refuse({ ok: false, reason: 'in_use', in_use: preview.in_use });
    const hasOthersWork = preview.files.some(({ yours }) => yours);
    // the panel may have been closed meanwhile
    const asked = () => (control.isConnected ? askBeforeRestore(preview, previewWith) : undefined);
    const files = isUndo && !hasOthersWork ? preview.files : await asked();
    if (!files) return;
    if (files.every((file) => 'keep' in file)) return say(() => t('restore_point_none_selected'));
    const result = await qv2.checkpointRestore(id, files).finally(onChanged);
    if ('reason' in result) return refuse(result);
    say(() => resultText(result), result.ok ? 'warn' : 'bad');
    offerUndo(isUndo ? undefined : result.undo_point);
  }

  let undo: HTMLElement | undefined;

  /** Offers to undo the restore right where its result is shown. */
  function offerUndo(undoPoint?: string) {
    if (undo) retire(undo);
    undo = undefined;
    if (!undoPoint) return;
    const added = el('button', '', () => t('undo'));
    added.onclick = () => void oneWrite(added, () => restore(undoPoint), { marks: false });
    undo = added;
    actions.prepend(added);
  }

  control.onclick = () => void oneWrite(control, restore, { marks: false });
  return { row };
}

/** Undoing a restore, or what came from a copy, leaves what agents have done since, unless the owner selects it. */
const stayingIfNewer = (file: PlannedFile): PlannedFile =>
  file.isNewer && !file.yours ? { ...file, yours: 'maybe', isNeeded: true } : file;

function whose({ reason, agent_name }: CheckpointSummary) {
  if (reason.startsWith('undo restore')) return t('restore_point_own');
  if (reason === 'bring back a copy') return t('restore_point_copy');
  return agent_name || t('perm_an_agent');
}

function whatItHolds(point: CheckpointSummary) {
  const { covered, skipped } = point;
  if (covered) return heldText(point);
  return t(skipped === 'too_large' ? 'restore_point_too_large' : 'restore_point_not_taken');
}
