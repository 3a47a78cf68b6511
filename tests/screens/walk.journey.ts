// Opens all tabs of every business screen and looks for faults. `QV_SCREENS=api_keys,ideas` tests only these screens.
import { expect, test } from 'vitest';
import type { Screen } from '../../app/src/renderer/screens/registry.ts';
import { sharedApp } from '../support/journey.ts';
import { builtScreens } from '../support/screens.ts';
import { TEST_SCREEN } from './walk/life-watch.ts';
import { startWalk, walkScreen } from './walk/walk.ts';

/** On a busy machine a screen with many tabs takes minutes. Only a screen that hangs should fail. */
const timeout = 600_000;

test.each(builtScreens())('the walk finds nothing in %s', { timeout }, async (name) => {
  expect(await walkScreen(await sharedApp(), name)).toEqual([]);
});

/** A screen with faults to find. It is sent into the page as text, so it can't use the rest of this file. */
const careless: Screen['mount'] = (root, ctx) => {
  root.innerHTML = `
    <div role="tablist"><button role="tab" aria-selected="true">First</button><button role="tab">Second</button></div>
    <p>Hello, {name}</p><button></button><div style="inline-size: 600px">Wide</div>`;
  root.querySelectorAll('button')[1]!.onclick = () => root.append('apiKeysPage.neverWritten');
  setInterval(() => {}, 60_000);
  window.addEventListener('focus', () => {});
  URL.createObjectURL(new Blob());
  ctx.get('/api/auth/api-keys').catch(() => {});
  // these aren't faults: they end together with the screen, or are meant to outlast it
  ctx.every(60_000, () => {});
  ctx.listen(window, 'blur', () => {});
  ctx.objectUrl(new Blob());
  ctx.toast('Hello');
  return {
    destroy() {
      void ctx.get('/api/auth/me');
      Reflect.get(window, 'qv2')
        .inBusiness('default')
        .screen.api('POST', '/api/never-built')
        .catch(console.error);
    },
  };
};

test('the walk names the screen and the cause of each fault', async () => {
  const app = await sharedApp();
  await app.page.evaluate(
    `screens.offer('core', async () => ({ mount: ${careless} }))\n//# sourceURL=${TEST_SCREEN}`,
  );
  const walk = await startWalk(app, 'core');
  await walk.failed();
  const inFirstTab = walk.findings.filter((line) => !line.includes('tab Second') || line.includes('raw key'));
  expect(inFirstTab).toEqual(
    [
      /^core \(failed\): unfilled text "Hello, \{name\}"/,
      /scrolls sideways .* 480/,
      /button-name/,
      /swallowed failure/,
      /^core \(failed, tab Second\): raw key "apiKeysPage.neverWritten"/,
      /console error/,
      /timer alive after leaving, from test-screen/,
      /focus listener alive/,
      /object address alive/,
      /change after leaving.*never-built/,
      /unknown route POST \/api\/never-built/,
    ].map((cause) => expect.stringMatching(cause)),
  );
});
