// Goals, flows and skills that somebody else changes while the owner edits them.
import type { Journey } from '../../support/journey.ts';
import { cardOf, openPanel } from '../../support/work-panels.ts';
import { elsewhere, type Area } from './area.ts';

const BASE = '/api/agents';

const firstGoal = async (app: Journey) =>
  (await elsewhere(app, 'GET', `${BASE}/org-goals?status=active`)).goals[0];
const firstStep = (app: Journey) => cardOf(app, 'Welcome a new customer').locator('.flow-steps > li').first();
async function flowNow(app: Journey) {
  const { flows } = await elsewhere(app, 'GET', `${BASE}/flows`);
  return { steps: flows[0].steps.map(({ id }: { id: string }) => id) };
}
const firstSkill = async (app: Journey) => (await elsewhere(app, 'GET', `${BASE}/skills`)).skills[0];

export const standingWork: Area = {
  places: [
    {
      name: 'ten percent more of a goal, which an agent has moved too',
      sends: `PUT ${BASE}/org-goals/{id}`,
      async open(app) {
        await elsewhere(app, 'PATCH', `${BASE}/org-goals/${(await firstGoal(app)).id}`, { progress: 20 });
        await openPanel(app, 'btn-goals');
        await cardOf(app, (await firstGoal(app)).title)
          .getByText('20%')
          .waitFor();
      },
      change: async (app) =>
        elsewhere(app, 'PATCH', `${BASE}/org-goals/${(await firstGoal(app)).id}`, { progress: 70 }),
      press: async (app) =>
        cardOf(app, (await firstGoal(app)).title)
          .getByRole('button', { name: '+10%' })
          .click(),
      holds: { read: firstGoal, both: { progress: 80 } },
    },
    {
      name: 'the order of a flow, which an agent has changed too',
      sends: `PUT ${BASE}/flows/{id}/steps-order`,
      async open(app) {
        await openPanel(app, 'btn-flows');
        await firstStep(app).waitFor();
      },
      change: (app) =>
        elsewhere(app, 'PUT', `${BASE}/flows/flow-welcome/steps-order`, {
          step_ids: ['step-offer', 'step-greet', 'step-ask'],
        }),
      press: (app) => firstStep(app).getByRole('button', { name: 'Move down' }).click(),
      holds: { read: flowNow, both: { steps: ['step-offer', 'step-ask', 'step-greet'] } },
    },
    {
      name: 'a skill that is shared with one more agent, and another that lost it',
      sends: `PUT ${BASE}/skills/{id}/grants`,
      async open(app) {
        const { id, title } = await firstSkill(app);
        await elsewhere(app, 'PUT', `${BASE}/skills/${id}/grants`, { agent_ids: ['agent-ben'] });
        await openPanel(app, 'btn-skills');
        await cardOf(app, title).getByRole('button', { name: 'Share' }).click();
      },
      change: async (app) =>
        elsewhere(app, 'PUT', `${BASE}/skills/${(await firstSkill(app)).id}/grants`, { agent_ids: [] }),
      press: (app) => app.page.locator('.grant-editor').getByLabel('Omar').click({ force: true }),
      holds: { read: firstSkill, both: { granted_agent_ids: ['agent-omar'] } },
    },
  ],
  apart: {},
};
