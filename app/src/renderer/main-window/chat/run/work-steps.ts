// The groups of steps in the open conversation. The live group is at the end, and each finished group is above the
// reply that it led to. The groups of earlier runs come from the activity log.
import type { RunEvent, RunSettled } from '../../../../shared/run-events.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { stateOfVisit, onPlace, whenOpened, whenSettled } from '../../ground/place/index.ts';
import { state } from '../../ground/window-state.ts';
import { besideRows, hasMessageAfter, idOf, transcript } from '../transcript/index.ts';
import { everySecond } from './clock.ts';
import { onRunEvent, onStep } from './run-event-table.ts';
import { readLoggedRuns, type LoggedRun } from './run-log.ts';
import { onRunChanged } from './run-state.ts';
import {
  addWorkStep,
  changeIn,
  closeGroup,
  joinGroups,
  newGroup,
  pastGroups,
  stepsOf,
  textOf,
  thoughtIn,
} from './step-groups.ts';
import { answersOfRuns, canAnswer, rowAfterGroup, type RowAbove } from './step-places.ts';
import { stepsBlock, type StepsBlock } from './steps-block.ts';

interface Live {
  block: StepsBlock;
  /** When the work began, by this computer's clock. Used only to measure how long the work takes. */
  since: number;
  stopTicking(): void;
}

interface WorkSteps {
  live?: Live;
  /** All groups of the open conversation so far, including those from the activity log, oldest first. */
  kept: StepsBlock[];
  /** Maps each group of steps to the id of the reply that the steps led to, once the group's run has settled. */
  anchors: Map<StepsBlock, string>;
  /** Runs of the activity log whose reply hasn't been read yet: earlier messages are read only when needed. */
  unplaced: LoggedRun[];
}

const workSteps = stateOfVisit('conversation', (): WorkSteps => ({
  kept: [],
  anchors: new Map(),
  unplaced: [],
}));

export function startWorkSteps() {
  onStep(addStep);
  onRunEvent('step_note', addStepNote);
  onRunEvent('model_thinking', addThought);
  // ends the live group whenever no run is busy: `whenSettled` isn't called for a run that can't be followed any more
  onRunChanged(() => state.run.busy || closeStepsBlock());
  onPlace('left', closeStepsBlock);

  whenOpened.fill('pastSteps', (answer) => void (answer && loadStepsHistory()));
  whenSettled.fill('putBackSteps', tieToAnswer);
  besideRows.fill('steps', placeBlocks);
}

/** Ends the live group. The next step begins another group. */
export function closeStepsBlock() {
  const { live } = workSteps();
  if (!live) return;
  workSteps().live = undefined;
  live.stopTicking();
  closeGroup(live.block.group);
  paintLive(live);
}

function addStep(event: RunEvent, words: string) {
  const change = changeIn(event);
  if (!words && !change) return;
  const live = openStepsBlock(event);
  if (words) addWorkStep(live.block.group, event);
  if (change) live.block.group.entries.push(change);
  paintLive(live);
}

function addStepNote(event: RunEvent) {
  const note = textOf(event);
  const before = workSteps().live;
  if (!note || note === before?.block.group.note) return;
  if (before && stepsOf(before.block.group).length) {
    catchUp(before, event);
    closeStepsBlock();
  }
  const live = openStepsBlock(event);
  live.block.group.note = note;
  paintLive(live);
}

/** Adds a thought to its group. A thought may come late, when the agent's text has already ended the group. */
function addThought(event: RunEvent) {
  const thought = thoughtIn(event);
  if (!thought) return;
  const { live, kept } = workSteps();
  const closed = kept.findLast(
    ({ element, group }) => element.isConnected && group.runId === state.run.runId,
  );
  const block = live?.block ?? closed ?? openStepsBlock(event).block;
  block.group.entries.push(thought);
  block.paint();
}

/** Returns the live group of steps. Begins a new one if there is none, or if a message has come below the live one. */
function openStepsBlock(event: RunEvent): Live {
  const steps = workSteps();
  if (steps.live && !hasMessageAfter(steps.live.block.element)) return catchUp(steps.live, event);
  closeStepsBlock();
  const startedAt = serverMs(event.created_at) || (steps.kept.at(-1)?.group.startedAt ?? 0);
  const block = stepsBlock(newGroup(state.run.runId, startedAt, true));
  const live: Live = { block, since: Date.now(), stopTicking: everySecond(() => paintLive(live)) };
  steps.kept.push(block);
  transcript().keepBetween(block.element);
  return (steps.live = live);
}

/** Corrects the start of the live group: when the window begins to follow a run, all its past events arrive at once. */
function catchUp(live: Live, { created_at }: RunEvent): Live {
  const { startedAt } = live.block.group;
  if (startedAt) live.since = Math.min(live.since, Date.now() - (serverMs(created_at) - startedAt));
  return live;
}

function paintLive({ block, since }: Live) {
  block.group.ms = Date.now() - since;
  block.paint();
}

function tieToAnswer({ messages }: RunSettled) {
  const { kept, anchors } = workSteps();
  const last = messages?.at(-1);
  const tied = kept.filter((block) => last && !anchors.has(block) && canAnswer(last, block.group));
  for (const block of tied) anchors.set(block, idOf(last!));
  placeBlocks();
  joinNeighbours(tied);
}

/** Joins groups if the platform didn't store the text between them. The activity log, too, shows them as one group. */
function joinNeighbours(blocks: StepsBlock[]) {
  const { kept, anchors } = workSteps();
  let before: StepsBlock | undefined;
  for (const block of blocks) {
    const { element, group } = block;
    if (before?.element.nextElementSibling !== element || before.group.runId !== group.runId || group.note) {
      before = block;
      continue;
    }
    joinGroups(before.group, group);
    before.element.open ||= element.open;
    before.paint();
    if (element.contains(document.activeElement)) before.element.querySelector('summary')?.focus();
    element.remove();
    anchors.delete(block);
    kept.splice(kept.indexOf(block), 1);
  }
}

async function loadStepsHistory() {
  const runs = await readLoggedRuns();
  if (!runs) return;
  workSteps().unplaced = runs.toReversed();
  placeBlocks();
}

function addPastBlocks(steps: WorkSteps) {
  const answerOf = answersOfRuns(transcript().messages());
  const followed = new Set([state.run.runId, ...steps.kept.map(({ group }) => group.runId)]);
  for (const run of steps.unplaced.splice(0).filter(({ id }) => !followed.has(id))) {
    const answer = answerOf(run);
    if (!answer) {
      steps.unplaced.push(run);
      continue;
    }
    for (const block of pastGroups(run).map(stepsBlock)) {
      steps.kept.push(block);
      steps.anchors.set(block, idOf(answer));
    }
  }
  steps.kept.sort((one, other) => one.group.startedAt - other.group.startedAt);
}

/** Moves each group above its reply. A group without a reply stays. A group leaves the page together with its reply. */
function placeBlocks() {
  const steps = workSteps();
  if (steps.unplaced.length) addPastBlocks(steps);
  if (steps.anchors.size) moveAboveAnswers(steps);
  for (const { element } of steps.kept) {
    const isAfterWords = element.previousElementSibling?.matches('.msg.agent, .after-words');
    element.classList.toggle('after-words', Boolean(isAfterWords));
  }
}

function moveAboveAnswers(steps: WorkSteps) {
  const rows = new Map(
    transcript()
      .rows()
      .map(({ message, element }) => [idOf(message), element]),
  );
  /**
   * Maps each row to the highest group of steps above it so far. The next group, which is older, goes above that one.
   */
  const topmost = new Map<Element, Element>();

  for (const block of steps.kept.toReversed()) {
    const anchor = steps.anchors.get(block);
    if (!anchor) continue;
    const answer = rows.get(anchor);
    if (!answer) {
      block.element.remove();
      continue;
    }
    const row = rowAfterGroup(rowsAbove(answer), block.group)?.element ?? answer;
    transcript().keepBetween(block.element, topmost.get(row) ?? row);
    topmost.set(row, block.element);
  }
}

/** The rows above the answer, nearest first. Ends at the first placeholder of rows that have left the page. */
function* rowsAbove(answer: Element): Generator<RowAbove & { element: Element }> {
  for (let element = answer.previousElementSibling; element; element = element.previousElementSibling) {
    if (element.matches('.rows-away')) return;
    if (element.matches('.msg'))
      yield { element, kind: kindOf(element), at: serverMs(element.getAttribute('data-at')) };
  }
}

function kindOf(row: Element): RowAbove['kind'] {
  if (row.matches('[data-joined]')) return 'joined';
  if (row.matches('.interim')) return 'interim';
  if (row.matches('.msg-note')) return 'note';
  return row.matches('.user') ? 'question' : 'message';
}
