import { expect, test } from 'vitest';
import { openContracts, SLOW } from '../support/contracts.ts';
import { sharedApp, type Journey } from '../support/journey.ts';
import { leaveScreen, openScreen, openTab, press } from '../support/screens.ts';

interface Action {
  /** Held while the owner leaves. */
  first: string;
  /** How many changes it makes in all. */
  changes: number;
  /** Answers the press that begins it. `n` keeps two of them apart. */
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
    changes: 4,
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
      else await openTab(app, 'appearance'); // it has stayed open
      await app.page.locator('.avatars [name=name]').first().fill(`Sonia ${n}`);
      return () => app.page.locator('[data-act=publish]').click(SLOW);
    },
  },
};

test.each(Object.entries(actions))(
  '%s, also when the owner leaves at once',
  async (_, action) => {
    const app = await sharedApp();
    const { platform } = app;
    /** What the platform was asked to change, whatever the ids. */
    const changesSince = (count: number) =>
      platform
        .requests()
        .slice(count)
        .filter(({ method, path }) => method !== 'GET' && !/\/(desktop|suggest)/.test(path))
        .map(({ method, path }) => `${method} ${path.replace(/\/[\w-]*\d[\w-]*/g, '/…')}`);

    const before = platform.requests().length;
    await (
      await action.prepare(app, 1)
    )();
    await expect.poll(() => changesSince(before).length, SLOW).toBe(action.changes);
    await leaveScreen(app);
    const stayed = changesSince(before);

    const begin = await action.prepare(app, 2);
    let answerIt = () => {};
    platform.answer(action.first, { until: new Promise<void>((go) => (answerIt = go)), times: 1 });
    const asked = platform.requests(action.first).length;
    const beforeLeaving = platform.requests().length;
    await begin();
    await expect.poll(() => platform.requests(action.first).length, SLOW).toBe(asked + 1);
    await leaveScreen(app);
    answerIt();
    await expect.poll(() => changesSince(beforeLeaving), SLOW).toEqual(stayed);
  },
  180_000,
);
