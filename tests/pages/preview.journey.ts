// Tests the page beside the conversation by calling `qv2` directly: the functions by which the window's own page calls
// the main process. `preview-tab.journey.ts` tests the tab in which the owner sees the page.
import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { teamOrigin } from '../../app/src/shared/own-origin.ts';
import { openApp, sharedApp } from '../support/journey.ts';
import { hasPracticeDesktop, startPracticeDesktop } from '../support/owners-desktop.ts';
import { elsewhere, onPlatform, pageAt, pagesAt } from './linked-pages.ts';
import { follow, offerLinks } from './preview.ts';

const rect = { x: 600, y: 100, width: 480, height: 600 };

async function openWithPreview(opening = sharedApp()) {
  const app = await opening;
  await app.mainView();
  let states = await app.listen('onPreviewState');
  const listenAgain = async () => void (states = await app.listen('onPreviewState'));
  const state = async () => (await states()).at(-1);
  /** Resolves with the page once the preview shows it. */
  async function shows(url: string, more = {}) {
    await expect.poll(state).toMatchObject({ url, ready: true, loading: false, ...more });
    return pageAt(app, url);
  }
  async function open(url: string) {
    await app.qv2.previewOpen(url);
    await app.qv2.previewPlace(rect);
  }
  return { ...app, listenAgain, state, shows, open };
}

test('platform pages and other sites have separate data and one common history', async () => {
  const app = await openWithPreview();
  const { qv2, shows, platform } = app;
  const [hello, second, other] = [
    onPlatform(app, 'hello'),
    onPlatform(app, 'second'),
    elsewhere(app, 'hello'),
  ];
  const failures = await app.listen('onPreviewFailed');

  await app.open(hello);
  const first = await shows(hello, { title: 'Welcome', back: false });
  await expect.poll(() => first.innerText('#greeting')).toBe('Hello, Dana Levi');
  await expect.poll(() => first.isVisible('#qve2-cookie-consent')).toBe(false);
  await expect.poll(() => first.evaluate('[innerWidth, innerHeight]')).toEqual([480, 600]);
  await expect
    .poll(() => first.evaluate('[document.cookie, typeof qv2, typeof qvSend, typeof shellEvent]'))
    .toEqual(['', ...Array(3).fill('undefined')]);

  await first.getByText('Write to us').click();
  await first.getByText('The second page in a new tab').click();
  await shows(second, { title: 'The second page', back: true });
  await first.getByText('The other site', { exact: true }).click();
  const outside = await shows(other);
  expect(outside).not.toBe(first);
  await expect.poll(() => outside.innerText('#greeting')).toBe('Hello, visitor');
  await outside.getByText('The other site', { exact: true }).click();
  await expect.poll(async () => (await shows(hello)).innerText('#greeting')).toBe('Hello, Dana Levi');

  for (const [action, url, more] of [
    ['back', other, { back: true, forward: true }],
    ['back', second, {}],
    ['back', hello, { back: false }],
    ['forward', second, {}],
    ['forward', other, {}],
    ['forward', hello, { forward: false }],
    ['back', other, {}],
  ] as const) {
    await qv2.previewGo(action);
    await shows(url, more);
  }

  // a form that leads to the other site isn't sent: one site could use it to act in the owner's name on the other
  await outside.getByText('Send to the other site').click();
  await expect.poll(async () => (await shows(hello)).innerText('#greeting')).toBe('Hello, visitor');

  await app.open(elsewhere(app, 'away'));
  await expect.poll(() => first.url()).toBe(hello);
  await shows(hello);
  const loads = () => platform.requests('GET /practice/pages/hello').length;
  const before = loads();
  await qv2.previewGo('reload');
  await expect.poll(loads).toBe(before + 1);
  await app.open(`${hello}#greeting`);
  await shows(`${hello}#greeting`);
  await qv2.previewGo('browser');
  await expect.poll(app.computer.opened).toEqual([`${hello}#greeting`]);
  expect(await failures()).toEqual([]);
  expect(platform.requests().filter(({ second, cookie }) => second && cookie)).toEqual([]);

  expect(await qv2.previewGo('stop')).toMatchObject({ url: '', ready: false, back: false });
  await expect.poll(() => [first.isClosed(), outside.isClosed()]).toEqual([true, true]);
});

test('a page is shown once it has content, gets nothing it asks for, and its downloads and failures are told', async () => {
  const app = await openWithPreview();
  const { qv2, shows, platform } = app;
  const [files, failures] = [await app.listen('onPreviewFile'), await app.listen('onPreviewFailed')];
  await expect(qv2.previewOpen('ftp://mill.example/')).rejects.toThrow(
    'only web addresses open in the preview',
  );

  // the second link is pressed while the app is still setting the session cookie for the first
  const white = elsewhere(app, 'white');
  await Promise.all([qv2.previewOpen(onPlatform(app, 'hello')), app.open(white)]);
  await expect.poll(app.state).toMatchObject({ url: white, title: 'White', ready: false });
  await (
    await pageAt(app, white)
  ).evaluate(`requestAnimationFrame(() => {
    document.body.style.background = 'rgb(1, 2, 3)';
    document.body.append('Here at last');
  })`);
  const outside = await shows(white, { background: 'rgb(1, 2, 3)' });

  const canvasAnswer = outside.waitForResponse((answer) => answer.url().startsWith(teamOrigin));
  await app.open(elsewhere(app, 'prying'));
  expect((await canvasAnswer).status()).toBe(403);
  await expect
    .poll(() => outside.locator('p').allInnerTexts())
    .toEqual([
      expect.stringMatching(/^camera: Not(Allowed|Found)Error/),
      expect.stringMatching(/^microphone: Not(Allowed|Found)Error/),
      'position: User denied Geolocation',
      'notices: denied',
      expect.stringMatching(/^canvas: /),
    ]);

  // a print dialog would stop the script and lock the window
  platform.answer('GET /printing', {
    headers: { 'content-type': 'text/html' },
    body: `<iframe></iframe><script>
      print(); frames[0].print(); document.execCommand('Print'); document.title = 'Went on'</script>`,
  });
  await app.open(`${platform.address}/printing`);
  await shows(`${platform.address}/printing`, { title: 'Went on' });

  await app.open(elsewhere(app, 'no-framing'));
  await shows(elsewhere(app, 'no-framing'), { title: 'Never in a frame' });
  await outside.getByText('Open a window').click();
  await shows(elsewhere(app, 'second'));
  expect(app.context.pages().filter((page) => page.url().includes('/second'))).toHaveLength(1);

  await outside.getByText('The report').click();
  await expect.poll(files).toEqual([{ url: elsewhere(app, 'download'), name: 'Weekly report.docx' }]);
  await app.open(onPlatform(app, 'program'));
  await expect.poll(files).toMatchObject([{}, { name: 'setup.exe' }]);
  const saved = readdirSync(app.computer.home, { recursive: true }).map(String);
  expect(saved.filter((name) => /\.(docx|exe|crdownload)$/.test(name))).toEqual([]);

  await app.open(onPlatform(app, 'slow'));
  await expect.poll(() => platform.requests('GET /practice/pages/slow')).toHaveLength(1);
  await app.open(onPlatform(app, 'missing'));
  await shows(onPlatform(app, 'missing'), { title: 'No such page' });
  expect(await failures()).toEqual([]);

  const mend = platform.answer('GET /practice/pages/second', { cut: true });
  await app.open(onPlatform(app, 'second'));
  await expect.poll(failures).toMatchObject([{ url: onPlatform(app, 'second'), description: /^ERR_/ }]);
  expect(await app.state()).toMatchObject({ ready: false, loading: false });
  mend();
  await qv2.previewGo('reload');
  await shows(onPlatform(app, 'second'));

  const crashing = await pageAt(app, onPlatform(app, 'second'));
  void (await app.context.newCDPSession(crashing)).send('Page.crash').catch(() => {});
  await expect.poll(failures).toHaveLength(2);
  await qv2.previewGo('reload');
  await expect.poll(app.state).toMatchObject({ url: onPlatform(app, 'second'), ready: true });

  await app.open(onPlatform(app, 'endless'));
  await expect.poll(async () => (await failures()).at(-1)?.description).toBe('ERR_TOO_MANY_REDIRECTS');
});

test('signing out ends the pages and leaves nothing in their partitions', async () => {
  const app = await openWithPreview();
  const addresses = [onPlatform(app, 'hello'), elsewhere(app, 'hello')];
  for (const address of addresses) {
    await app.open(address);
    await (
      await app.shows(address)
    ).evaluate(`localStorage.basket = 'rye'; document.cookie = 'who=dana; max-age=999'`);
  }
  await app.qv2.openAuthed('/credit-usage');
  const viewer = await pageAt(app, `${app.platform.address}/credit-usage`);

  await app.signOut();
  await expect.poll(() => [viewer.isClosed(), pagesAt(app, addresses[1]!)]).toEqual([true, []]);
  await expect(app.qv2.openAuthed('/credit-usage')).rejects.toThrow('Sign in again to open this page');
  await app.listenAgain();
  const before = app.platform.requests().length;
  for (const address of addresses) {
    await app.open(address);
    await expect
      .poll(async () => (await app.shows(address)).evaluate('[localStorage.length, document.cookie]'))
      .toEqual([0, '']);
  }
  expect(
    app.platform
      .requests()
      .slice(before)
      .filter(({ cookie }) => cookie),
  ).toEqual([]);
});

const keys = {
  control: 0xffe3,
  equal: 0x3d,
  shift: 0xffe1,
  space: 0x20,
  zero: 0x30,
  r: 0x72,
  f5: 0xffc2,
  f6: 0xffc3,
};

test.skipIf(!hasPracticeDesktop)(
  'F6 leads to the page and back; the text size follows its keys everywhere and outlives the launch',
  { timeout: 180_000 }, // two launches and four windows
  async () => {
    const desktop = await startPracticeDesktop();
    const app = await openWithPreview(openApp({ env: desktop.env }));
    await expect.poll(desktop.windows).toMatchObject([{ focused: true }]);
    await offerLinks(app, { Hello: elsewhere(app, 'hello') });
    // clicks the link instead of calling `previewOpen`, since the window has to know that its "Preview" tab is open
    await follow(app, 'Hello');
    const page = await app.shows(elsewhere(app, 'hello'));
    const inBoth = (script: string) =>
      expect.poll(() => Promise.all([app.page, page].map((one) => one.evaluate(script))));
    const percent = 'Math.round(devicePixelRatio * 100)';

    for (const one of [app.page, page]) {
      await one.evaluate(
        `addEventListener('keyup', ({ key }) => key === 'Shift' && (window.hasKeys = true))`,
      );
    }
    /** Whether the window's own page or the linked one gets what is typed. */
    const typingGoesTo = () =>
      expect.poll(async () => {
        for (const one of [app.page, page]) await one.evaluate('window.hasKeys = false');
        await desktop.press(keys.shift);
        await inBoth('hasKeys').toContain(true);
        return (await page.evaluate('hasKeys')) ? 'page' : 'window';
      });

    // a linked page can't give itself the keyboard focus
    await page.evaluate(`focus(); document.querySelector('input').focus()`);
    await typingGoesTo().toBe('window');
    await desktop.press(keys.f6);
    await typingGoesTo().toBe('page');

    // the window's keys work even if the page rewrites its document and stops every key event
    await page.evaluate(`document.open(); document.write('<input>'); document.close();
      addEventListener('keyup', ({ key }) => key === 'Shift' && (window.hasKeys = true))`);
    await page.evaluate(`window.keys = [];
      addEventListener('keydown', (event) => (keys.push(event.key), event.stopImmediatePropagation()), true)`);
    await desktop.press(keys.f5);
    await desktop.press(keys.control, keys.r);
    await desktop.press(keys.control, keys.equal);
    await inBoth(percent).toEqual([110, 110]);
    await expect.poll(() => page.evaluate(`keys.filter((key) => key !== 'Control')`)).toEqual(['F5', 'r']);

    await desktop.press(keys.f6);
    await typingGoesTo().toBe('window');
    await desktop.press(keys.control, keys.zero);
    await inBoth(percent).toEqual([100, 100]);
    for (const one of [page, app.page]) {
      await one.keyboard.down('Control');
      await one.mouse.move(200, 200);
      await one.mouse.wheel(0, -120);
      await one.keyboard.up('Control');
    }
    await inBoth(percent).toEqual([120, 120]);

    // the window may still be placing the page for the new text size
    const place = { x: 100, y: 50, width: 400, height: 300 };
    const sizeAsPlaced = () =>
      app.qv2.previewPlace(place).then(() => page.evaluate('[innerWidth, innerHeight]'));
    await expect.poll(sizeAsPlaced).toEqual([400, 300]);
    await desktop.press(keys.f6);
    await typingGoesTo().toBe('page');
    await app.qv2.previewHide();
    await typingGoesTo().toBe('window');
    await app.open(elsewhere(app, 'second'));
    await app.shows(elsewhere(app, 'second'));
    await inBoth(percent).toEqual([120, 120]);

    await app.quit();
    const again = await openApp({ env: desktop.env, computer: app.computer, platform: app.platform });
    await again.mainView();
    await expect.poll(() => again.page.evaluate(percent)).toBe(120);
    await desktop.press(keys.control, keys.shift, keys.space);
    await expect.poll(async () => (await again.pageOf('launcher')).evaluate(percent)).toBe(100);
    again.platform.queueAction({ agent_id: '', kind: 'clipboard_write', payload: { text: 'Hello' } });
    const small = [await again.pageOf('launcher'), await again.pageOf('approval-sheet')];
    await again.qv2.zoom('in');
    await expect.poll(() => again.page.evaluate(percent)).toBe(131);
    expect(await Promise.all(small.map((one) => one.evaluate(percent)))).toEqual([100, 100]);
  },
);
