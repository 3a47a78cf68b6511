// Asks by a dialog of the system, if none of the app's windows can show the approval card.
import { tm } from '../settings/main-words.ts';
import { isWarning, notesOf } from '../shared/approval-notes.ts';
import { cut } from '../shared/cut.ts';
import type { LineDiff } from '../shared/line-diff.ts';
import type { ApprovalView } from '../shared/records/approval.ts';
import type { Uncovered } from '../shared/records/restore.ts';
import { withUnseenSpelled } from '../shared/unseen-marks.ts';
import { shell } from '../shell/index.ts';

/** The longest text that fits in a dialog, which can't scroll. */
const room = { characters: 1200, lines: 24 };

/** Asks the owner in a dialog. A request whose text doesn't fit can only be denied. */
export function askInDialog(view: ApprovalView, signal: AbortSignal): Promise<boolean> {
  const warnings = notesOf(view)
    .filter(isWarning)
    .map((note) => tm(note));
  const parts = [
    view.subject,
    view.real_place && `→ ${view.real_place}`,
    ...(view.changed ?? []).map(({ path, change }) =>
      [`${tm('perm_changed_since')}: ${path}`, ...(change ? [linesOf(change)] : [])].join('\n'),
    ),
    ...warnings,
    view.uncovered && uncoveredNote(view.uncovered),
    view.starts,
    view.change ? linesOf(view.change) : view.detail,
  ];
  const text = withUnseenSpelled(parts.filter(Boolean).join('\n\n'));
  const shown = cut(text, room.characters).split('\n', room.lines).join('\n');
  const fits = shown === text;
  return shell.desktop.dialogs.question({
    title: 'Zevovozo',
    message: `${view.agent_name || tm('agent')} — ${tm(`perm_kind_${view.kind}`)}`,
    detail: fits ? text : `${shown}…\n\n${tm('too_long_to_allow')}`,
    yes: fits ? tm('perm_allow_once') : undefined,
    no: tm('perm_deny'),
    signal,
  });
}

const linesOf = ({ hunks }: LineDiff) =>
  hunks.flatMap(({ lines }) => lines.map(({ t, text }) => t + text)).join('\n');

function uncoveredNote({ names, count, more }: Uncovered): string {
  if (!count) return tm('perm_unsaved_more_note');
  const files = [...names, ...(more || count > names.length ? ['…'] : [])].join(', ');
  return tm(count === 1 ? 'perm_unsaved_note_one' : 'perm_unsaved_note', { files });
}
