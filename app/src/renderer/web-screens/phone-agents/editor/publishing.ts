// Saves or publishes an agent after checking its flow. Returns the agent as stored, or nothing if the flow has faults.
import type { VoiceFlowDocument } from '../records.ts';
import { needsCheck, type AgentDraft } from './agent-draft.ts';
import type { flows, FlowValidationReport } from './routes.ts';

export interface CheckedFlow {
  doc: VoiceFlowDocument;
  report: FlowValidationReport;
}

type Api<Name extends keyof typeof flows> = Pick<typeof flows, Name>;
/** Called with the result of the check, before the agent is saved or published. */
type Tell = (checked: CheckedFlow) => void;

/** Whether the flow has no faults. */
export async function checkFlow(api: Api<'validate'>, { flow }: AgentDraft, tell: Tell) {
  const doc = flow.present;
  const report = await api.validate(doc);
  tell({ doc, report });
  return report.valid;
}

export async function saveAgent(api: Api<'validate' | 'save'>, now: AgentDraft, tell: Tell) {
  if (needsCheck(now) && !(await checkFlow(api, now, tell))) return undefined;
  return api.save(now.profile, now.flow.present, now.enabled);
}

export async function publishAgent(api: Api<'validate' | 'publish'>, now: AgentDraft, tell: Tell) {
  return (await checkFlow(api, now, tell)) ? api.publish(now.profile) : undefined;
}
