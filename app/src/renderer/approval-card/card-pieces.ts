// All that a card says of its request, in one order for every place that shows one.
import type { ApprovalView } from '../../shared/records/approval.ts';
import { changedFile, changedLines } from './changed-lines.ts';
import { noteKeys, noteLines, riskLines, uncoveredNote } from './risk-lines.ts';
import { detailBlock, startBlock, subjectBlock } from './text-blocks.ts';

export function cardPieces(view: ApprovalView): HTMLElement[] {
  // the sentence about another program's work says what this note would
  const notes = noteKeys(view).filter((key) => !(view.run && key === 'perm_agent_run_note'));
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
