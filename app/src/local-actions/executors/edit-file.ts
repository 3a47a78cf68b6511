import { diffLines, diffText } from '../../foundation/line-difference.ts';
import { decide } from '../../permissions/decision.ts';
import { placeToOpen, type Asked, type KindRow } from '../kind-row.ts';
import { requiredPath } from './file-targets.ts';
import { EditRefusal, planEdit } from './planned-edits.ts';
import { checkChangeWasShown, isUnseen, save, showChange, writingTo } from './saving.ts';

const LONGEST_CHANGE_TEXT = 8000;

export const editFile: KindRow = {
  ...writingTo(({ path }) => requiredPath(path)),

  /** An edit that can't be made fails here, before anybody is asked. */
  async card(asked) {
    const asWritten = { detail: JSON.stringify(asked.action.payload.edits, null, 1) };
    if (isUnseen(asked)) return asWritten;
    const planned = await plan(asked).catch((failure: unknown) => {
      if (!wouldTellUnasked(asked, failure)) throw failure;
    });
    showChange(asked, planned?.change);
    return planned ? { change: planned.change } : asWritten;
  },

  async execute(allowed) {
    const { bytes, change } = await plan(allowed);
    checkChangeWasShown(allowed, change);
    return {
      ...(await save(allowed, bytes, { overwrite: true })),
      lines_added: change.added,
      lines_removed: change.removed,
      changed: diffText(change, LONGEST_CHANGE_TEXT),
    };
  },
};

async function plan(asked: Asked) {
  const { before, after, bytes } = await planEdit(placeToOpen(asked), asked.action.payload.edits);
  return { bytes, change: diffLines(before, after) };
}

/** From edits that are made to fail, an agent could spell out a file it may not read. Such a refusal waits for the owner. */
function wouldTellUnasked({ request }: Asked, failure: unknown): boolean {
  if (!(failure instanceof EditRefusal)) return false;
  const reading = decide({ ...request, kind: 'read_file' });
  return reading.decision !== 'allow' && (failure.confirmsText || Boolean(reading.protected));
}
