// Small buttons under each answer, which count its turn's files, pages and steps and open them beside the chat.
import { newest } from '../../../../shared/late-answers.ts';
import type { Artifact } from '../../../../shared/records/media.ts';
import { iconEl } from '../../../look/icons.ts';
import { button, el } from '../../../shared/element.ts';
import { whenIdle } from '../../../shared/when-idle.ts';
import { tf } from '../../../words/lookup.ts';
import { stateOfVisit, whenOpened, whenSettled } from '../../ground/place/index.ts';
import { distinctArtifacts } from '../made/index.ts';
import { answersOfRuns, readArtifacts, readLoggedRuns, type LoggedRun } from '../run/index.ts';
import { besideRows, transcript, type MessageRow } from '../transcript/index.ts';
import { openTurnBrowser, openTurnFiles, openTurnLog } from './turn-views.ts';
import { turnWork, type TurnWork } from './turn-work.ts';

interface Chips {
  element: HTMLElement;
  /** The numbers on the buttons. The buttons are redrawn only when a number changes, so that they keep the focus. */
  counts: string;
  turn: TurnWork;
}

const held = stateOfVisit('conversation', () => ({
  runs: [] as LoggedRun[],
  artifacts: [] as Artifact[],
  begin: newest(),
  drawn: new Map<MessageRow, Chips>(),
}));

export function startTurnChips() {
  whenOpened.fill('turnChips', () => void loadTurnChips());
  whenSettled.fill('turnChips', () => void loadTurnChips());
  besideRows.fill('turnChips', paintTurnChips);
}

async function loadTurnChips() {
  const mine = held();
  const isWanted = mine.begin();
  const [runs, made] = await Promise.all([readLoggedRuns(), readArtifacts()]);
  if (mine !== held() || !isWanted()) return;
  mine.runs = runs ?? [];
  mine.artifacts = distinctArtifacts(made?.artifacts ?? []);
  paintTurnChips();
}

function paintTurnChips() {
  const { runs, artifacts, drawn } = held();
  if (!runs.length && !drawn.size) return;
  const answers = runsByAnswer(runs);

  for (const [row, { element }] of drawn) {
    if (answers.has(row)) continue;
    element.remove();
    drawn.delete(row);
  }
  for (const [row, own] of answers) {
    const known = drawn.get(row);
    if (known && known.turn.runs.length === own.length && known.turn.runs[0] === own[0]) continue;
    const turn = turnWork(own, artifacts);
    const chips = Object.assign(known ?? { element: el('div', 'turn-chips'), counts: '' }, { turn });
    drawn.set(row, chips);
    whenIdle(() => drawn.get(row) === chips && paintChips(row, chips));
  }
}

/** Maps each answer's row to the runs that led to that answer. Answers without a row are left out. */
function runsByAnswer(runs: LoggedRun[]) {
  const answerOf = answersOfRuns(transcript().messages());
  const rowOf = new Map(
    transcript()
      .rows()
      .map((row) => [row.message, row]),
  );
  const answers = new Map<MessageRow, LoggedRun[]>();
  for (const run of runs) {
    const row = rowOf.get(answerOf(run)!);
    if (row) answers.set(row, [...(answers.get(row) ?? []), run]);
  }
  return answers;
}

function paintChips({ element, body }: MessageRow, chips: Chips) {
  const { files, pages, browserSteps, steps } = chips.turn;
  const counts = [files, pages, browserSteps, steps].map(({ length }) => length).join();
  if (counts === chips.counts) return;
  chips.counts = counts;
  const chip = (icon: string, word: Counted, { length }: unknown[], open: (turn: TurnWork) => void) =>
    length ? [turnChip(icon, word, length, () => open(chips.turn))] : [];
  chips.element.replaceChildren(
    ...chip('file', 'turn_files', files, openTurnFiles),
    ...chip('globe', 'turn_browser', pages.length ? pages : browserSteps, openTurnBrowser),
    ...chip('list', 'turn_log', steps, openTurnLog),
  );
  if (chips.element.firstChild) (element.querySelector('.turn-failed') ?? body).after(chips.element);
  else chips.element.remove();
}

type Counted = 'turn_files' | 'turn_browser' | 'turn_log';

function turnChip(icon: string, word: Counted, n: number, open: () => void) {
  const chip = button('ghost turn-chip', undefined, open);
  chip.append(
    iconEl(icon, 13),
    el('bdi', '', () => tf(word, { n })),
  );
  return chip;
}
