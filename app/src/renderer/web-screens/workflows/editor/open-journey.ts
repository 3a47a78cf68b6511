// The journey that is open: what the owner has changed in it, what is selected, and what stands beside it. Each function
// answers a new record. Opening a journey edits nothing, whatever had to be repaired.
import { addEdit, redoEdit, startHistory, undoEdit, type EditHistory } from '../../kit/edit-history.ts';
import type { Copy } from '../copy.ts';
import type { Edit } from '../model/edits.ts';
import { normalizeJourneyGraph, sameJourneyGraph, type Data, type JourneyGraph } from '../model/graph.ts';
import type { JourneyFields, JourneyWorkflow } from '../requests.ts';

/** What one step back brings back. */
export interface Page {
  name: string;
  description: string;
  graph: JourneyGraph;
}

export type Selection = Pick<Edit, 'node' | 'edge'>;
export type Panel = 'edit' | 'preview' | 'validate' | 'launch' | 'runs' | 'versions';

export interface OpenJourney {
  edits: EditHistory<Page>;
  /** As the platform has it. */
  saved: Page;
  settings: Data;
  /** The field that is being typed in: its letters are one step. */
  typing: string;
  selected: Selection;
  panel: Panel;
  /** The step whose message the preview shows. */
  previewed: string;
}

export const pageOf = ({ name, description, graph }: JourneyWorkflow, tx: Copy): Page => ({
  name,
  description,
  graph: normalizeJourneyGraph(graph, tx),
});

export function openJourney(journey: JourneyWorkflow, tx: Copy): OpenJourney {
  const page = pageOf(journey, tx);
  return {
    ...{ edits: startHistory(page), saved: page, settings: journey.settings, typing: '' },
    ...{ selected: { node: page.graph.nodes[0]?.id }, panel: 'edit', previewed: '' },
  };
}

export const isEdited = ({ edits, saved }: OpenJourney) => edits.present !== saved;

/** `typing` names the field, when it is one that is typed in. */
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

/** What is selected can be changed beside the canvas. */
export const select = (now: OpenJourney, { node, edge }: Selection): OpenJourney => ({
  ...now,
  selected: { node, edge },
  panel: node || edge ? 'edit' : now.panel,
  previewed: node ?? now.previewed,
});

/** A change that also selects something. */
export const applyEdit = (now: OpenJourney, { graph, ...selected }: Edit): OpenJourney =>
  select(
    changeGraph(now, () => graph),
    selected,
  );

export const undo = (now: OpenJourney): OpenJourney => ({ ...now, edits: undoEdit(now.edits), typing: '' });
export const redo = (now: OpenJourney): OpenJourney => ({ ...now, edits: redoEdit(now.edits), typing: '' });

/** What the owner hasn't done: new counters, the usual sender. It asks for no saving. */
export function amendGraph(now: OpenJourney, next: (graph: JourneyGraph) => JourneyGraph): OpenJourney {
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

/** Somebody else has changed it meanwhile: `there` is theirs, and `page` that with the owner's changes over it. */
export function follow(
  now: OpenJourney,
  { page, there, settings }: { page: Page; there: Page; settings: Data },
): OpenJourney {
  const edits = isSamePage(now.edits.present, page) ? now.edits : addEdit(now.edits, page);
  const saved = isSamePage(edits.present, there) ? edits.present : there;
  return { ...now, edits, saved, settings, typing: '' };
}

/** The owner has let go of their changes, and may still take that back. */
export const discardEdits = (now: OpenJourney): OpenJourney => changePage(now, () => now.saved);

/** The platform has what was sent, and not what was changed while that was on its way. */
export function keepSaved(now: OpenJourney, fields: JourneyFields): OpenJourney {
  const { name, description, graph, settings } = fields;
  const { present } = now.edits;
  const isShown = isSamePage(present, fields);
  return { ...now, saved: isShown ? present : { name, description, graph }, settings, typing: '' };
}

/** The platform's own answer takes the place of what was sent. */
export function takeAnswer(now: OpenJourney, answer: JourneyWorkflow, tx: Copy): OpenJourney {
  const page = pageOf(answer, tx);
  return {
    ...now,
    ...{ edits: { ...now.edits, present: page }, saved: page, settings: answer.settings, typing: '' },
  };
}
