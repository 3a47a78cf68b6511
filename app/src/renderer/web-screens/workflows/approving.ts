// Checking, saving and approving a journey. A journey is a workflow for contacts: its steps send them messages, wait
// for replies and so on.
import { allIssues, hasErrors, type JourneyIssue } from './model/checks.ts';
import { sameJourneyGraph, type JourneyGraph } from './model/graph.ts';
import type { JourneyApi, JourneyFields, JourneyWorkflow } from './requests.ts';

export interface Checked {
  graph: JourneyGraph;
  /** Problems that the app has found itself. */
  ours: JourneyIssue[];
  lang: string;
}

/** The problems that the app has found, and those that the platform finds. */
export const checkJourney = async (api: Pick<JourneyApi, 'check'>, { graph, ours, lang }: Checked) =>
  allIssues(graph, ours, await api.check(graph), lang);

/** Saves the journey, and returns it as stored: a draft again if the steps have changed, which need a new approval. */
export async function saveJourney(
  api: Pick<JourneyApi, 'save'>,
  journey: JourneyWorkflow,
  fields: JourneyFields,
): Promise<JourneyWorkflow> {
  await api.save(journey.id, fields);
  const isAsBefore = sameJourneyGraph(fields.graph, journey.graph);
  return { ...journey, ...fields, status: isAsBefore ? journey.status : 'draft' };
}

/**
 * Saves the journey, then approves it. Nothing is saved if there are errors, and nothing is approved if the owner
 * chooses to go on editing. If the approval fails, the journey stays saved.
 */
export async function approveJourney(
  api: Pick<JourneyApi, 'approve'>,
  { ours, save }: { ours: JourneyIssue[]; save(): Promise<JourneyWorkflow | undefined> },
): Promise<{ hasErrors?: boolean; approved?: JourneyWorkflow }> {
  if (hasErrors(ours)) return { hasErrors: true };
  const saved = await save();
  return saved ? { approved: await api.approve(saved) } : {};
}
