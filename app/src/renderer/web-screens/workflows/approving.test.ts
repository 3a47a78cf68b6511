import { expect, test, vi } from 'vitest';
import { approveJourney, saveJourney } from './approving.ts';
import type { JourneyIssue } from './model/checks.ts';
import { journeyApi, readJourney, type JourneyWorkflow } from './requests.ts';

const step = (id: string) => ({ id, type: 'delay', label: id, position: { x: 0, y: 0 }, data: {} });
const journey = readJourney({ id: 'j', name: 'Menu', status: 'approved', graph: { nodes: [step('a')] } });
const fields = { ...journey, name: 'Lunch', graph: { ...journey.graph, nodes: [step('a'), step('b')] } };
const error: JourneyIssue = { severity: 'error', message: 'No template' };
const warning: JourneyIssue = { severity: 'warning', message: 'A dead end' };

type Fate = 'answered' | 'answer lost' | 'never arrived' | 'refused';

/** A stand-in for the platform, with one journey. */
function apiOf(saving: Fate, approval: Fate) {
  let stored: JourneyWorkflow = journey;
  return journeyApi(async (_path, { method = 'GET', body } = {}) => {
    if (method === 'GET') return { workflows: [stored] };
    const fate = method === 'PUT' ? saving : approval;
    if (fate === 'refused') throw new Error('refused');
    if (fate !== 'never arrived')
      stored = method === 'PUT' ? { ...stored, ...body, status: 'draft' } : { ...stored, status: 'approved' };
    if (fate !== 'answered') throw Object.assign(new Error('no answer'), { code: 'NO_ANSWER' });
    return { workflow: stored };
  });
}

/** `told` is the outcome. `saved` is what the editor then takes as the saved journey. */
test.each<[string, JourneyIssue[], saving: Fate, approval: Fate, told: string, saved: string]>([
  ['all is well', [warning], 'answered', 'answered', 'Lunch approved', 'Lunch draft'],
  ['we find an error', [error], 'answered', 'answered', 'not sent', ''],
  ['the save is refused', [], 'refused', 'answered', 'refused', ''],
  ['the save has no answer', [], 'answer lost', 'answered', 'no answer', ''],
  ['the approval is refused', [], 'answered', 'refused', 'refused', 'Lunch draft'],
  ['the approval’s answer is lost', [], 'answered', 'answer lost', 'Lunch approved', 'Lunch draft'],
  ['the approval never arrives', [], 'answered', 'never arrived', 'no answer', 'Lunch draft'],
])(
  'approving a workflow when %s: the outcome, and what counts as saved',
  async (_, ours, saving, approval, told, saved) => {
    // skips the pauses after which the app checks whether an unanswered approval has arrived
    vi.stubGlobal('setTimeout', (next: () => void) => queueMicrotask(next));
    vi.stubGlobal('qv2', { settleWrite: async () => {} });
    const words = ({ name, status }: JourneyWorkflow) => `${name} ${status}`;
    const kept: string[] = [];
    const api = apiOf(saving, approval);
    async function save() {
      const now = await saveJourney(api, journey, fields);
      kept.push(words(now));
      return now;
    }
    const outcome = await approveJourney(api, { ours, save }).then(
      ({ approved }) => (approved ? words(approved) : 'not sent'),
      (failure: Error) => failure.message,
    );
    vi.unstubAllGlobals();
    expect([outcome, kept.join()]).toEqual([told, saved]);
  },
);
