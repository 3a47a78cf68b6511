import { expect, test } from 'vitest';
import { teamOrigin } from '../../app/src/shared/own-origin.ts';
import { changeRights } from '../support/agent-rights.ts';
import { holdNext } from '../support/gate.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { openLiveTeam } from '../support/live-team.ts';
import { cardOf, openPanel, press as pressIn } from '../support/work-panels.ts';

const GRANTS = '/api/connections/instances/{id}/grants';

interface Action {
  /** The requests that aren't answered until the owner has opened another business. */
  steps: string[];
  /** How many requests the whole action makes that change something. */
  changes: number;
  /** Prepares the action and resolves with the press that begins it. */
  prepare(app: Journey): Promise<() => Promise<unknown>>;
}

const actions: Record<string, Action> = {
  'an agent gets access to an account': {
    steps: [`GET ${GRANTS}`, `PUT ${GRANTS}`],
    changes: 1,
    async prepare(app) {
      await openPanel(app, 'btn-connections');
      await pressIn(cardOf(app, 'Calendar'), 'Details');
      const dialog = app.page.getByRole('dialog', { name: 'Calendar', exact: true });
      await dialog.getByRole('button', { name: 'Share' }).first().click();
      const omar = dialog.getByRole('switch', { name: 'Omar' });
      await omar.waitFor();
      return () => omar.click();
    },
  },
  'what agents may do is saved, and each connection that they share': {
    steps: ['POST /api/agents/permissions-matrix', `GET ${GRANTS}`],
    changes: 3,
    prepare: changeRights,
  },
};

const openByNotice = ({ tellWindow }: Journey, businessId: string) =>
  tellWindow('open-in-business', { businessId, agentId: '', agentName: '', conversationId: '' });

test.each(Object.entries(actions))('%s, all of it in its own business', async (_, action) => {
  const app = await sharedApp();
  const { platform, text } = app;
  const begin = await action.prepare(app);
  const before = platform.requests().length;
  const changes = () =>
    platform
      .requests()
      .slice(before)
      .filter(({ method, path }) => method !== 'GET' && /permissions-matrix|\/grants$/.test(path));

  const asked = action.steps.map((step) => platform.requests(step).length);
  const answers = action.steps.map((step) => holdNext(app, step));
  await begin();
  for (const [at, step] of action.steps.entries()) {
    await expect.poll(() => platform.requests(step).length).toBeGreaterThan(asked[at]!);
    const [id, name] = at % 2 ? ['business-bakery', 'Olive Street'] : ['business-garden', 'Levi Garden'];
    openByNotice(app, id);
    await text('#business-switcher .name').toContain(name);
    answers[at]!();
  }
  await expect.poll(changes).toHaveLength(action.changes);
  expect(new Set(changes().map(({ businessId }) => businessId))).toEqual(new Set(['business-bakery']));
});

test('the live team’s page calls for its own business to its end, even while the next business opens', async () => {
  const app = await sharedApp();
  const { platform, text } = app;
  await app.mainView();
  const canvas = await openLiveTeam(app);
  expect(canvas.url().startsWith(teamOrigin)).toBe(true);
  const route = 'POST /api/agents/{agent}/conversations/old-page/read';
  platform.answer(route, { body: {} });
  await canvas.evaluate(() => {
    const ask = (): Promise<unknown> =>
      fetch('/api/agents/agent-ben/conversations/old-page/read', { method: 'POST' }).then(ask, () => {});
    for (let line = 0; line < 4; line++) void ask();
  });
  await expect.poll(() => platform.requests(route).length).toBeGreaterThan(8);

  openByNotice(app, 'business-garden');
  await expect.poll(() => canvas.url()).toContain('business=business-garden');
  const sent = platform.requests(route);
  expect(new Set(sent.map(({ businessId }) => businessId))).toEqual(new Set(['business-bakery']));
  await text('#business-switcher .name').toContain('Levi Garden');
});
