import { expect, test } from 'vitest';
import { withTestCanvas } from '../support/canvas.ts';
import { sharedApp } from '../support/journey.ts';
import { placedPages, resizeWindow } from '../support/placed-pages.ts';
import { elsewhere, onPlatform, pageAt } from './linked-pages.ts';

// Takes long: nine pages are pictured one after another, each in a new process that gets over a second to settle.
test(
  'pages are pictured one at a time, other sites without the session, and no picture outlives the sign-out',
  { timeout: 180_000 },
  async () => {
    const app = await sharedApp({ env: withTestCanvas() });
    const { qv2, platform, page } = app;
    const visits = () =>
      platform
        .requests('GET /practice/pages/{name}')
        .map(({ path, second, cookie }) => [path.split('/').at(-1), second ? 'outside' : 'platform', cookie]);
    const sizeOf = (src = '') =>
      page.evaluate(async (src) => {
        const image = Object.assign(new Image(), { src });
        await image.decode();
        return [image.naturalWidth, image.naturalHeight];
      }, src);
    // the app can take pictures of pages even in a small window that another page covers completely
    await resizeWindow(app, 900, 600);
    await qv2.embedShow('team', { x: 0, y: 0, width: 1440, height: 900 });

    const addresses = [
      onPlatform(app, 'hello'),
      onPlatform(app, 'missing'),
      elsewhere(app, 'no-framing'),
      onPlatform(app, 'download'),
      elsewhere(app, 'away'),
      onPlatform(app, 'hello'),
    ];
    const asked = Promise.all(addresses.map((address) => qv2.pageThumb(address)));
    await pageAt(app, addresses[0]!);
    expect([visits().length, (await placedPages(app)).length]).toEqual([1, 1]);
    const pictures = await asked;
    expect(pictures.map((picture) => picture?.title)).toEqual([
      'Welcome',
      undefined,
      'Never in a frame',
      undefined,
      'Welcome',
      'Welcome',
    ]);
    for (const picture of pictures) if (picture) expect(await sizeOf(picture.src)).toEqual([960, 600]);
    expect(visits()).toEqual([
      ['hello', 'platform', true],
      ['missing', 'platform', true],
      ['no-framing', 'outside', false],
      ['download', 'platform', true],
      ['away', 'outside', false],
      ['hello', 'platform', true],
    ]);
    expect(await qv2.pageThumb(onPlatform(app, 'no-app-yet'))).toBeNull();

    void qv2.pageThumb(onPlatform(app, 'growing')).catch(() => {}); // the page that made this call reloads
    const growing = await pageAt(app, onPlatform(app, 'growing'));
    await app.signOut();
    await expect.poll(() => growing.isClosed()).toBe(true);
    expect(await qv2.pageThumb(addresses[0]!)).not.toEqual(pictures[0]);
    expect(visits().at(-1)).toEqual(['hello', 'platform', false]);
  },
);
