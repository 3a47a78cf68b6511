import { setTimeout as pause } from 'node:timers/promises';
import { diffLines, diffText } from '../../foundation/line-difference.ts';
import { ChangedSince } from '../../foundation/known-replace.ts';
import { decide } from '../../permissions/decision.ts';
import { placeToOpen, type Asked, type KindRow } from '../kind-row.ts';
import { requiredPath } from './file-targets.ts';
import { EditRefusal, planEdit } from './planned-edits.ts';
import {
  checkChangeWasShown,
  checkUnprotected,
  isReadable,
  isUnseen,
  save,
  showChange,
  writingTo,
} from './saving.ts';

const LONGEST_CHANGE_TEXT = 8000;
/** How long to try again when somebody else keeps saving the file. */
const LONGEST_TRYING_MS = 10_000;
/** The wait before the file is read again: some editors remove or empty a file for a moment while they save it. */
const SAVING_MS = 50;

export const editFile: KindRow = {
  ...writingTo(({ path }) => requiredPath(path)),

  /**
   * Shows the changed lines on the card. Throws if the edit can't be made, so that the owner isn't asked in vain. If
   * the error would reveal text that the agent may not read, the owner is asked first.
   */
  async card(asked) {
    const asWritten = { detail: JSON.stringify(asked.action.payload.edits, null, 1) };
    if (isUnseen(asked)) return asWritten;
    const planned = await plan(asked).catch((failure: unknown) => {
      if (!wouldTellUnasked(asked, failure)) throw failure;
    });
    showChange(asked, planned?.change);
    return planned && isReadable(planned.change) ? { change: planned.change } : asWritten;
  },

  async execute(allowed) {
    const { saved, change } = await makeEdit(allowed);
    return {
      ...saved,
      lines_added: change.added,
      lines_removed: change.removed,
      changed: diffText(change, LONGEST_CHANGE_TEXT),
    };
  },
};

/** Edits the file. If somebody saves the file meanwhile, starts again from the new text. */
async function makeEdit(allowed: Asked) {
  const until = performance.now() + LONGEST_TRYING_MS;
  for (;;) {
    const { bytes, change, madeFrom } = await plan(allowed).catch(async () => {
      await pause(SAVING_MS);
      return plan(allowed);
    });
    checkChangeWasShown(allowed, change);
    try {
      return { saved: await save(allowed, bytes, { overwrite: true, madeFrom }), change };
    } catch (failure) {
      if (!(failure instanceof ChangedSince) || performance.now() > until) throw failure;
    }
  }
}

async function plan(asked: Asked) {
  const { before, after, ...made } = await planEdit(placeToOpen(asked), asked.action.payload.edits);
  await checkUnprotected(asked);
  return { ...made, change: diffLines(before, after) };
}

/** Whether the error would reveal text of a file that the agent may not read. The owner is then asked first. */
function wouldTellUnasked({ request }: Asked, failure: unknown): boolean {
  if (!(failure instanceof EditRefusal)) return false;
  const reading = decide({ ...request, kind: 'read_file' });
  return reading.decision !== 'allow' && (failure.confirmsText || Boolean(reading.protected));
}
