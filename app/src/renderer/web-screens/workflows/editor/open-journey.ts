// The open journey: the owner's edits, the selection, and the panel beside the canvas. Each function returns a new
// record. Opening a journey is no edit, even if it had to be repaired.
import { addEdit, redoEdit, startHistory, undoEdit, type EditHistory } from '../../kit/edit-history.ts';
import type { Translate } from '../words.ts';
import type { Edit } from '../model/edits.ts';
import { normalizeJourneyGraph, sameJourneyGraph, type Data, type JourneyGraph } from '../model/graph.ts';
import type { JourneyFields, JourneyWorkflow } from '../requests.ts';

/** What undo and redo restore. */
export interface Page {
  name: string;
  description: string;
  graph: JourneyGraph;
}

export type Selection = Pick<Edit, 'node' | 'edge'>;
export type Panel = 'edit' | 'preview' | 'validate' | 'launch' | 'runs' | 'versions';

export interface OpenJourney {
  edits: EditHistory<Page>;
  /** The journey as the platform has it. */
  saved: Page;
  settings: Data;
  /** The field that the owner is typing in. Its letters are undone together. */
  typing: string;
  selected: Selection;
  panel: Panel;
  /** The step whose message the preview shows. */
  previewed: string;
}

export const pageOf = ({ name, description, graph }: JourneyWorkflow, tx: Translate): Page => ({
  name,
  description,
  graph: normalizeJourneyGraph(graph, tx),
});

export function openJourney(journey: JourneyWorkflow, tx: Translate): OpenJourney {
  const page = pageOf(journey, tx);
  return {
    ...{ edits: startHistory(page), saved: page, settings: journey.settings, typing: '' },
    ...{ selected: { node: page.graph.nodes[0]?.id }, panel: 'edit', previewed: '' },
  };
}

export const isEdited = ({ edits, saved }: OpenJourney) => edits.present !== saved;

/** Changes the journey. `typing` names the field if the change comes from typing. */
export function changePage(now: OpenJourney, next: (page: Page) => Page, typing = ''): OpenJourney {
  const page = next(now.edits.present);
  if (page === now.edits.present) return now;
  return { ...now, edits: addEdit(now.edits, page, !!typing && typing === now.typing), typing };
}

export function changeGraph(
  now: OpenJourney,
  next: (graph: JourneyGraph) => JourneyGraph,
  typing?: string,
): OpenJourney {
  const change = (page: Page) => {
    const graph = next(page.graph);
    return graph === page.graph ? page : { ...page, graph };
  };
  return changePage(now, change, typing);
}

/** Selects a step or a connection, and shows its settings beside the canvas. */
export const select = (now: OpenJourney, { node, edge }: Selection): OpenJourney => ({
  ...now,
  selected: { node, edge },
  panel: node || edge ? 'edit' : now.panel,
  previewed: node ?? now.previewed,
});

/** Makes an edit, and selects the step or connection that the edit names. */
export const applyEdit = (now: OpenJourney, { graph, ...selected }: Edit): OpenJourney =>
  select(
    changeGraph(now, () => graph),
    selected,
  );

export const undo = (now: OpenJourney): OpenJourney => ({ ...now, edits: undoEdit(now.edits), typing: '' });
export const redo = (now: OpenJourney): OpenJourney => ({ ...now, edits: redoEdit(now.edits), typing: '' });

/**
 * For changes that aren't the owner's, such as new counts of contacts in the steps, after which nothing has to be
 * saved.
 */
export function updateWithoutEdit(
  now: OpenJourney,
  next: (graph: JourneyGraph) => JourneyGraph,
): OpenJourney {
  const { present } = now.edits;
  const page = { ...present, graph: next(present.graph) };
  return {
    ...now,
    edits: { ...now.edits, present: page },
    saved: now.saved === present ? page : now.saved,
  };
}

const isSamePage = (one: Page, other: Page) =>
  one.name === other.name &&
  one.description === other.description &&
  sameJourneyGraph(one.graph, other.graph);

/** Takes over what somebody else has saved: `there` is their version, `page` the same with the owner's edits. */
export function mergeTheirs(
  now: OpenJourney,
  { page, there, settings }: { page: Page; there: Page; settings: Data },
): OpenJourney {
  const edits = isSamePage(now.edits.present, page) ? now.edits : addEdit(now.edits, page);
  const saved = isSamePage(edits.present, there) ? edits.present : there;
  return { ...now, edits, saved, settings, typing: '' };
}

/** Drops the owner's edits. Undo brings them back. */
export const discardEdits = (now: OpenJourney): OpenJourney => changePage(now, () => now.saved);

/** Called after a save: the platform has `fields` now. What the owner has changed since then is still unsaved. */
export function keepSaved(now: OpenJourney, fields: JourneyFields): OpenJourney {
  const { name, description, graph, settings } = fields;
  const { present } = now.edits;
  const isShown = isSamePage(present, fields);
  return { ...now, saved: isShown ? present : { name, description, graph }, settings, typing: '' };
}

/** Replaces the journey with the one that the platform returned. */
export function takeAnswer(now: OpenJourney, answer: JourneyWorkflow, tx: Translate): OpenJourney {
  const page = pageOf(answer, tx);
  return {
    ...now,
    ...{ edits: { ...now.edits, present: page }, saved: page, settings: answer.settings, typing: '' },
  };
}
