// Marks a failed turn where it ended, as the line under the conversation shows the failure only for a while.
import { iconEl } from '../../../look/icons.ts';
import { el } from '../../../shared/element.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { t } from '../../../words/lookup.ts';
import { stateOfVisit, whenOpened, whenSettled } from '../../ground/place/index.ts';
import { readLoggedRuns, type LoggedRun } from '../run/index.ts';
import { besideRows, transcript, type MessageRow } from '../transcript/index.ts';

const FAILED = new Set<unknown>(['failed', 'error']);

const held = stateOfVisit('conversation', () => ({
  runs: [] as LoggedRun[],
  marks: new Map<MessageRow, HTMLElement>(),
}));

export function startFailedTurns() {
  whenOpened.fill('failedTurns', () => void loadFailedRuns());
  whenSettled.fill('failedTurns', () => void loadFailedRuns());
  besideRows.fill('failedTurns', paintMarks);
}

async function loadFailedRuns() {
  const runs = await readLoggedRuns();
  if (!runs) return;
  held().runs = runs.filter(({ status }) => FAILED.has(status));
  paintMarks();
}

function paintMarks() {
  const { runs, marks } = held();
  const endedThere = new Set(runs.map(lastMessageOf));
  const failed = new Set(
    transcript()
      .rows()
      .filter(({ message }) => endedThere.has(message) || FAILED.has(message.execution_routing?.status)),
  );
  for (const [row, mark] of marks) {
    if (failed.has(row)) continue;
    mark.remove();
    marks.delete(row);
  }
  for (const row of failed) if (!marks.has(row)) marks.set(row, markFailed(row));
}

/** The last message of a run; for a run that wrote nothing, the owner's message that began it. */
function lastMessageOf({ id, created_at }: LoggedRun) {
  const messages = transcript().messages();
  const own = messages.findLast(({ run_id }) => run_id === id);
  if (own) return own;
  const before = messages.findLast((message) => serverMs(message.created_at) <= serverMs(created_at));
  return before?.role === 'user' ? before : undefined;
}

function markFailed({ body }: MessageRow) {
  const mark = el('p', 'turn-failed');
  mark.append(
    iconEl('warning', 14),
    el('bdi', '', () => t('turn_failed')),
  );
  body.after(mark);
  return mark;
}
