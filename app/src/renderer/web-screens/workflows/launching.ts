// Launching a journey: the request, the checks before it, and the owner's confirmation.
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

/** The request for a launch. The first message's template is taken from the journey's steps, not from the form. */
function launchBody(form: JourneyLaunchForm, graph: JourneyGraph) {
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

interface Asking {
  /**
   * Asks the owner. If the launch would now reach more contacts than at the last question, `before` has the earlier
   * figures.
   */
  isWanted(body: LaunchBody, reach: LaunchReach, before?: LaunchReach): Promise<boolean>;
  /** Whether the platform's journey is still as the owner sees it. If not, shows what has changed. */
  isShown(): Promise<boolean>;
}

/**
 * Launches the journey if the owner agrees. Returns errors instead, if there are any, or an empty record if the owner
 * declined or the journey has changed.
 */
export async function launchJourney(
  api: Pick<JourneyApi, 'check' | 'reach' | 'launch'>,
  { journey, ...opened }: Checked & { journey: JourneyWorkflow },
  form: JourneyLaunchForm,
  { isWanted, isShown }: Asking,
): Promise<{ errors?: JourneyIssue[]; launched?: JourneyWorkflow }> {
  const issues = await checkJourney(api, opened);
  if (hasErrors(issues)) return { errors: issues };
  const body = launchBody(form, opened.graph);
  const readReach = () => api.reach(body.list_id, journey.entry_channel);
  let before: LaunchReach | undefined;
  let reach = await readReach();
  while (await isWanted(body, reach, before)) {
    const [isSeen, now] = await Promise.all([isShown(), readReach()]);
    if (!isSeen) break;
    if (now.people <= reach.people) return { launched: await api.launch(journey, body) };
    before = reach;
    reach = now;
  }
  return {};
}
