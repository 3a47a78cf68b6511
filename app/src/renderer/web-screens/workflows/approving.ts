// A journey until it is approved: what is wrong with it, what a save leaves on the platform, and in which order they come.
import { allIssues, hasErrors, type JourneyIssue } from './model/checks.ts';
import { sameJourneyGraph, type JourneyGraph } from './model/graph.ts';
import type { JourneyApi, JourneyFields, JourneyWorkflow } from './requests.ts';

export interface Checked {
  graph: JourneyGraph;
  /** What we have found wrong with it ourselves. */
  ours: JourneyIssue[];
  lang: string;
}

/** What we have found, and what the platform finds. */
export const checkJourney = async (api: Pick<JourneyApi, 'check'>, { graph, ours, lang }: Checked) =>
  allIssues(graph, ours, await api.check(graph), lang);

/** Answers it as the platform has it then: an approval was of the steps as they were. */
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
 * With errors nothing has left, and nothing when the owner goes on editing instead of saving. What isn't saved isn't
 * approved; what is saved stays so, whatever becomes of the approval.
 */
export async function approveJourney(
  api: Pick<JourneyApi, 'approve'>,
  { ours, save }: { ours: JourneyIssue[]; save(): Promise<JourneyWorkflow | undefined> },
): Promise<{ hasErrors?: boolean; approved?: JourneyWorkflow }> {
  if (hasErrors(ours)) return { hasErrors: true };
  const saved = await save();
  return saved ? { approved: await api.approve(saved) } : {};
}
