// The plan of a conversation, and the tasks that its agent has given to other agents.
import { asNumber, asRecord, asText, listIn } from '../../host/index.ts';
import { text, type Fields } from '../model/fields.ts';

export interface Workspace {
  plan?: { title: string; done: number; total: number; steps: { title: string; status: string }[] };
  assignments: Assignment[];
  artifacts: { url: string; title: string }[];
  /** The parts of the other agents' work that the platform couldn't read. */
  unavailable: unknown[];
  /** The platform's whole answer. The report that the owner can save takes its plan and tasks from here. */
  raw: Fields;
}

export interface Assignment {
  id: string;
  goal: string;
  status: string;
}

const ENDED = ['completed', 'stopped', 'needs_attention', 'input_required'];

/** Whether other agents are still working, or may be: the platform couldn't read a part of their work. */
export const isTeamAtWork = (workspace: Workspace | undefined) =>
  !!workspace &&
  (!!workspace.unavailable.length || workspace.assignments.some(({ status }) => !ENDED.includes(status)));

export function readWorkspace(answer: unknown): Workspace {
  const raw = asRecord(answer);
  const plan = asRecord(raw.plan);
  const steps = listIn(plan, 'steps').map((step) => {
    const { title, status } = asRecord(step);
    return { title: text(title), status: text(status) };
  });
  return {
    plan: raw.plan
      ? {
          title: text(plan.title),
          done: asNumber(plan.done),
          total: plan.total === undefined ? steps.length : asNumber(plan.total),
          steps,
        }
      : undefined,
    assignments: listIn(raw, 'assignments').map((entry, at) => {
      const { goal, delegate, status, delegation_id } = asRecord(entry);
      return {
        id: text(delegation_id) || `assignment-${at}`,
        goal: asText(goal).trim() || text(delegate),
        status: text(status),
      };
    }),
    artifacts: listIn(raw, 'artifacts').map((entry) => {
      const { url, title } = asRecord(entry);
      return { url: text(url), title: text(title) };
    }),
    unavailable: listIn(raw, 'unavailable'),
    raw,
  };
}
