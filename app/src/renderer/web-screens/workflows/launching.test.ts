import { expect, test, vi } from 'vitest';
import { launchJourney, newLaunch } from './launching.ts';
import type { JourneyIssue } from './model/checks.ts';
import { readJourney } from './requests.ts';

const graph = {
  nodes: [
    { id: 'a', type: 'whatsapp_template', position: { x: 0, y: 0 }, data: { template_name: 'hello' } },
    { id: 'b', type: 'end', position: { x: 0, y: 0 }, data: {} },
  ],
  edges: [{ id: 'a-b', source: 'a', target: 'b' }],
};
const journey = readJourney({ id: 'j', name: 'Menu', status: 'approved', entry_channel: 'whatsapp', graph });
const error: JourneyIssue = { severity: 'error', message: 'No template' };
const warning: JourneyIssue = { severity: 'warning', message: 'A dead end' };

test.each([
  { when: 'all is well', asks: 1, leaves: 1 },
  { when: 'there are only warnings', ours: [warning], theirs: { warnings: ['Late'] }, asks: 1, leaves: 1 },
  { when: 'we find an error', ours: [error], asks: 0, leaves: 0 },
  { when: 'the platform finds one', theirs: { errors: ['Not approved'] }, asks: 0, leaves: 0 },
  { when: 'the owner says no', says: false, asks: 1, leaves: 0 },
  { when: 'the list has grown while they were asked', reaches: [40, 41, 41], asks: 2, leaves: 1 },
  { when: 'the journey is another one by then', isSame: false, asks: 1, leaves: 0 },
])(
  'when $when, the workflow is launched $leaves times',
  async ({ ours = [], theirs = {}, says = true, reaches = [40], isSame = true, ...sees }) => {
    const counts = [...reaches];
    const api = {
      check: vi.fn(async () => theirs),
      reach: vi.fn(async () => ({ people: counts.length > 1 ? counts.shift()! : counts[0]!, leftOut: 2 })),
      launch: vi.fn(async () => journey),
    };
    const isWanted = vi.fn(async (..._shown: unknown[]) => says);
    const form = { ...newLaunch(), list_id: 'regulars' };
    const opened = { journey, graph: journey.graph, ours, lang: 'en' };
    const outcome = await launchJourney(api, opened, form, { isWanted, isShown: async () => isSame });
    expect([isWanted.mock.calls.length, api.launch.mock.calls.length]).toEqual([sees.asks, sees.leaves]);
    expect([!!outcome.errors, !!outcome.launched]).toEqual([!sees.asks, !!sees.leaves]);
    if (!sees.leaves) return;
    expect(isWanted.mock.lastCall![1]).toEqual({ people: reaches.at(-1), leftOut: 2 });
    const [body] = isWanted.mock.calls[0]!;
    expect(body).toMatchObject({ list_id: 'regulars', template_name: 'hello' });
    expect(api.launch).toHaveBeenCalledWith(journey, body); // the request is exactly what the owner was shown
  },
);
