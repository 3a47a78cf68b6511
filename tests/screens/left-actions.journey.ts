import { expect, test } from 'vitest';
import type { PlayedAnswer } from '../../practice-platform/index.ts';
import { changeRights } from '../support/agent-rights.ts';
import { DIALOG, dropInto } from '../support/brain.ts';
import { openContracts, SLOW } from '../support/contracts.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen, openTab, press } from '../support/screens.ts';

interface Action {
  /** The request that isn't answered until the owner has left the screen. */
  first: string;
  /** The platform's answer to `first`, if that answer leads to the next request. */
  answer?: PlayedAnswer;
  /** How many requests the whole action makes that change something. */
  changes: number;
  /** Prepares the action and resolves with the press that begins it. `n` tells two runs of the action apart. */
  prepare(app: Journey, n: number): Promise<() => Promise<unknown>>;
}

const actions: Record<string, Action> = {
  'a contract is made, and its link with it': {
    first: 'POST /api/contracts/workspaces/{wid}/envelopes',
    changes: 2,
    async prepare(app, n) {
      const { screen } = await openContracts(app);
      await openTab(app, 'templates');
      await press(app, 'Use template');
      await screen.getByLabel('Contract title').fill(`Daily bread ${n}`);
      await openTab(app, 'delivery');
      await press(app, 'A unique link to copy');
      await press(app, 'Create link to copy');
      return () => press(app, 'Create link to copy', 'dialog[open]');
    },
  },
  'a post is written and planned': {
    first: 'POST /api/content/items',
    changes: 5,
    async prepare(app, n) {
      await openScreen(app, 'social');
      await press(app, 'New post');
      const sheet = app.page.locator('.sheet-cover dialog');
      await sheet.getByLabel('Post text').fill(`Rye bread on Friday ${n}`);
      await sheet.getByRole('button', { name: 'The Corner Café' }).click();
      return () => sheet.getByRole('button', { name: 'Schedule', exact: true }).click(SLOW);
    },
  },
  'a workspace is read and renamed': {
    first: 'GET /api/auth/workspace',
    changes: 1,
    async prepare(app, n) {
      const box = await openScreen(app, 'workspace');
      const name = box.getByRole('textbox').first();
      await expect.poll(() => name.inputValue()).not.toBe('');
      await name.fill(`Olive ${n}`);
      return () => press(app, 'Save');
    },
  },
  'an avatar is saved and published': {
    first: 'PUT /api/avatars/{id}',
    changes: 2,
    async prepare(app, n) {
      await openScreen(app, 'avatars');
      if (n === 1) await press(app, 'Settings: Sonia at the counter');
      // the avatar's settings are still open from the first run
      else await app.page.getByRole('tab', { name: 'Appearance' }).click(SLOW);
      await app.page.locator('.avatars [name=name]').first().fill(`Sonia ${n}`);
      return () => app.page.locator('[data-act=publish]').click(SLOW);
    },
  },
  'an agent is told to stop, and the manager where its run takes no word any more': {
    first: 'POST /api/agents/{agent}/runs/{run}/steer',
    answer: { body: { steered: false } },
    changes: 2,
    async prepare(app, n) {
      const run = { id: 'core-menu-run', status: 'running', conversation_id: 'core-menu' };
      app.platform.answer('GET /api/agents/{agent}/runs', { body: { runs: [run] } });
      const core = await openScreen(app, 'core');
      await core.locator('.core-member').first().click(SLOW);
      await core.locator('.core-large-view [data-state=working]').first().waitFor(SLOW);
      await core.locator('.core-form textarea').fill(`No, stop ${n}`);
      return () => app.page.keyboard.press('Enter');
    },
  },
  'each file dropped on the library becomes a notebook, and is filed': {
    first: 'POST /api/kb/notebooks',
    changes: 6,
    async prepare(app, n) {
      await openScreen(app, 'brain');
      await app.page.locator('.brain-drop').waitFor();
      await dropInto(app, [{ name: `oven-${n}.txt` }, { name: `till-${n}.txt` }]);
      return () => press(app, 'Upload', DIALOG);
    },
  },
  'what agents may do is saved, and each connection that they share': {
    first: 'POST /api/agents/permissions-matrix',
    changes: 3,
    prepare: changeRights,
  },
};

test.each(Object.entries(actions))(
  '%s, also when the owner leaves at once',
  async (_, action) => {
    const app = await sharedApp();
    const { platform } = app;
    /** The requests that changed something, with the ids left out of their paths. */
    const changesSince = (count: number) =>
      platform
        .requests()
        .slice(count)
        .filter(({ method, path }) => method !== 'GET' && !/\/(desktop|suggest|speak)/.test(path))
        .map(({ method, path }) => `${method} ${path.replace(/\/[\w-]*\d[\w-]*/g, '/…')}`);

    const begin = await action.prepare(app, 1);
    if (action.answer) platform.answer(action.first, { ...action.answer, times: 1 });
    const before = platform.requests().length;
    await begin();
    await expect.poll(() => changesSince(before).length, SLOW).toBe(action.changes);
    await leaveScreen(app);
    const stayed = changesSince(before);

    const beginAgain = await action.prepare(app, 2);
    let answerIt = () => {};
    const until = new Promise<void>((go) => (answerIt = go));
    platform.answer(action.first, { ...action.answer, until, times: 1 });
    const asked = platform.requests(action.first).length;
    const beforeLeaving = platform.requests().length;
    await beginAgain();
    await expect.poll(() => platform.requests(action.first).length, SLOW).toBe(asked + 1);
    await leaveScreen(app);
    answerIt();
    await expect.poll(() => changesSince(beforeLeaving), SLOW).toEqual(stayed);
  },
  180_000,
);

test('if a contract couldn’t be sent after the owner has left, the message names it', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const send = 'POST /api/contracts/envelopes/{id}/send';
  const begin = await actions['a contract is made, and its link with it']!.prepare(app, 3);
  let answerIt = () => {};
  const until = new Promise<void>((go) => (answerIt = go));
  platform.answer(send, { status: 403, until, times: 1 });
  await begin();
  await expect.poll(() => platform.requests(send).length, SLOW).toBe(1);
  await leaveScreen(app);
  answerIt();
  await app.page.getByText(/“.?Daily bread 3.?” couldn’t be finished/).waitFor(SLOW);
});

test('if a change in Contracts is refused after the owner has left, the message says what it was about', async () => {
  const app = await sharedApp();
  const { platform } = app;
  const { screen } = await openContracts(app);
  const refused = async (
    route: string,
    detail: string,
    begin: () => Promise<unknown>,
    leave: () => unknown,
  ) => {
    let answerIt = () => {};
    const until = new Promise<void>((go) => (answerIt = go));
    platform.answer(route, { status: 422, body: { detail }, until, times: 1 });
    await begin();
    await expect.poll(() => platform.requests(route).length, SLOW).toBe(1);
    await leave();
    answerIt();
  };
  await openTab(app, 'templates');
  const template = screen.locator('article', { hasText: 'Event catering' });
  await template.locator('summary', { hasText: 'Public signing link' }).click();
  const save = () => template.getByRole('button', { name: 'Save link settings' }).click();
  await refused('PUT /api/contracts/templates/{id}/intake', 'intake_single_signer_required', save, () =>
    openTab(app, 'contracts'),
  );
  await app.text('.ns-toast.error').toMatch(/Event catering.*couldn’t be finished.*exactly one signer/);

  await screen.getByLabel('Tools and settings').selectOption('team');
  await screen.locator('input[type=email]').fill('tal@bakery.example');
  const invite = () => press(app, 'Add / update access');
  await refused('POST /api/contracts/workspaces/{wid}/members', 'invalid_email', invite, () =>
    leaveScreen(app),
  );
  await app.text('.ns-toast.error:last-child').toMatch(/tal@bakery.example.*couldn’t.*has no account yet/);
});
