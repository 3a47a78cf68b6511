// Everything that a card says about its request, in the same order wherever it is shown. If no window can show a card,
// `windows/approval-dialog.ts` asks instead: what the owner must know before answering belongs there too.
import { notesOf } from '../../shared/approval-notes.ts';
import type { ApprovalView } from '../../shared/records/approval.ts';
import { changedFile, changedLines } from './changed-lines.ts';
import { noteLines, riskLines, uncoveredNote } from './risk-lines.ts';
import { detailBlock, startBlock, subjectBlock } from './text-blocks.ts';

export function cardPieces(view: ApprovalView): HTMLElement[] {
  // `runSentence` already says the same as this note
  const notes = notesOf(view).filter((key) => !(view.run && key === 'perm_agent_run_note'));
  const pieces = [
    subjectBlock(view),
    ...(view.changed ?? []).flatMap(changedFile),
    riskLines(view.risk),
    uncoveredNote(view),
    noteLines(notes),
    startBlock(view),
    view.change ? changedLines(view.change) : detailBlock(view),
  ];
  return pieces.filter((piece) => piece !== undefined);
}
