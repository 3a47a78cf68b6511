// A journey on its way to customers: what is sent, what has to be so before, and the owner's last word.
import { asText } from '../../screens/host/index.ts';
import type { MessageForm } from '../messages/message-form.ts';
import { checkJourney, type Checked } from './approving.ts';
import { hasErrors, type JourneyIssue } from './model/checks.ts';
import { entryTemplateNode, type JourneyGraph } from './model/graph.ts';
import type { JourneyApi, JourneyWorkflow } from './requests.ts';

export interface JourneyLaunchForm extends MessageForm {
  list_id: string;
  transport_mode: 'single' | 'graph_batch';
  batch_size?: number;
  spread_hours?: number;
}

export const newLaunch = (): JourneyLaunchForm => ({
  list_id: '',
  transport_mode: 'single',
  batch_size: 1,
  spread_hours: 0,
});

export type LaunchBody = ReturnType<typeof launchBody>;
export type LaunchReach = Awaited<ReturnType<JourneyApi['reach']>>;

/** What is sent: the entry message is that of the journey as the platform has it. */
export function launchBody(form: JourneyLaunchForm, graph: JourneyGraph) {
  const data = entryTemplateNode({ graph })?.data ?? {};
  return {
    ...form,
    template_name: asText(data.template_name),
    template_language: asText(data.template_language) || 'he',
    template_params: Array.isArray(data.template_params) ? data.template_params : [],
    batch_size: form.transport_mode === 'graph_batch' ? form.batch_size || 25 : 1,
    spread_hours: Number(form.spread_hours ?? 0),
  };
}

/** With errors nothing has left. Without a journey the owner didn't want it. */
export async function launchJourney(
  api: Pick<JourneyApi, 'check' | 'reach' | 'launch'>,
  { journey, ...opened }: Checked & { journey: JourneyWorkflow },
  form: JourneyLaunchForm,
  isWanted: (body: LaunchBody, reach: LaunchReach) => Promise<boolean>,
): Promise<{ errors?: JourneyIssue[]; launched?: JourneyWorkflow }> {
  const issues = await checkJourney(api, opened);
  if (hasErrors(issues)) return { errors: issues };
  const body = launchBody(form, opened.graph);
  const reach = await api.reach(body.list_id, journey.entry_channel);
  return (await isWanted(body, reach)) ? { launched: await api.launch(journey, body) } : {};
}
