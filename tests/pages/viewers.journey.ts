import { expect, test } from 'vitest';
import { openApp } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { elsewhere, onPlatform, pageAt } from './linked-pages.ts';

test.skipIf(!hasPracticeDesktop)(
  'a viewer shows a platform page signed in and under its title, and keeps to the platform',
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openApp({ env: desktop.env });
    await app.mainView();
    const titles = () =>
      expect.poll(async () =>
        (await desktop.windows()).map(({ title }) => title.replace(/^Zevovozo - /, '')).sort(),
      );

    await app.qv2.zoom('in');
    expect(await app.qv2.openAuthed('/studio/app-orders')).toBe(true);
    const viewer = await pageAt(app, `${app.platform.address}/apps/app-orders/editor`);
    await expect.poll(() => viewer.innerText('#greeting')).toBe('Hello, Dana Levi');
    await expect.poll(() => viewer.evaluate('typeof qv2')).toBe('undefined');
    await expect.poll(() => viewer.evaluate('Math.round(devicePixelRatio * 100)')).toBe(110);
    await titles().toEqual(['App editor', 'Zevovozo']);

    for (const link of ['The other site', 'Write to us', 'The other site in a new tab']) {
      await viewer.getByText(link, { exact: true }).click({ noWaitAfter: true });
    }
    await expect.poll(app.computer.opened).toEqual([elsewhere(app, 'hello'), elsewhere(app, 'second')]);
    await viewer.getByText('The second page in a new tab').click();
    const second = await pageAt(app, onPlatform(app, 'second'));
    await titles().toEqual(['App editor', 'The second page', 'Zevovozo']);

    const { id = 0 } = (await desktop.windows()).find(({ title }) => title.endsWith('The second page')) ?? {};
    desktop.pressCloseButton(id);
    await expect.poll(() => second.isClosed()).toBe(true);

    app.platform.answer('GET /credit-usage', { cut: true });
    await expect(app.qv2.openAuthed('/credit-usage')).rejects.toThrow(/ERR_/);
    await titles().toEqual(['App editor', 'Zevovozo']);
    await app.signOut();
    await titles().toEqual(['Zevovozo']);
  },
);
