// A capture saves the screens of another web application and must not change its data. It relies on this: once writing
// is blocked for the application's page, that page can't send any changes.
import { setTimeout as pause } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { isStaticResource, requestGuard } from '../../app/src/switching/core/seal-rules.ts';
import { observedRequest, sourceRequestDecision } from '../../app/src/switching/request-policy.ts';
import type { Shell, ShellView } from '../../app/src/shell/types.ts';
import { startOldApplication, type OldApplication } from '../../practice-platform/old-app/application.ts';
import { openBareShell } from '../support/bare-shell.ts';

async function openSource() {
  const application = await startOldApplication();
  onTestFinished(application.stop);
  const { shell, openWindow } = await openBareShell();
  const { window } = openWindow('<body>', { width: 900, height: 700 });
  window.show();
  const view = window.addView({ partition: 'source', barrier: { script: 'capture-barrier.js' } });
  view.show({ x: 0, y: 0, width: 900, height: 600 });
  return { application, shell: shell as Shell, window, view };
}

async function seal(view: ShellView, { address: origin }: OldApplication) {
  const rules = { requestGuard, isStaticResource };
  await view.seal({
    rule: { origin, canary: '', filling: false },
    origin,
    mayLeave: (request) =>
      sourceRequestDecision(rules, origin, observedRequest(request, request.resourceType)).allow === true,
  });
}

// closes the page five times, since another of its frames may end last each time
test('a page that is open when writing is blocked can’t write while it closes', async () => {
  const { openWindow } = await openBareShell();
  const { window } = openWindow('<body>', { width: 900, height: 700 });
  window.show();
  for (const partition of ['one', 'two', 'three', 'four', 'five']) {
    const application = await startOldApplication();
    onTestFinished(application.stop);
    const view = window.addView({ partition, barrier: { script: 'capture-barrier.js' } });
    view.show({ x: 0, y: 0, width: 900, height: 600 });
    await view.load(`${application.address}/roads`);
    await expect
      .poll(() => application.writes().join(), { timeout: 30_000 })
      .toContain('load-socket-other-frame');
    await seal(view, application);
    await view.load('about:blank');
    await pause(800);
    expect(application.writes().join('\n')).not.toMatch(/pagehide|unload|visibilitychange|last/);
  }
}, 180_000);

/** Ways of sending that can't be blocked later, so the functions for them are missing from the first document on. */
const takenAway = /later|shared|service|identity|DATAGRAM/;

test('once writing is blocked, a page can’t send changes in any way, not even while it closes', async () => {
  const { application, window, view } = await openSource();
  const writes = () => application.writes().join('\n');
  await view.load(`${application.address}/roads`);
  await expect.poll(writes).toContain('timer-socket-other-frame');
  for (const way of ['fetch', 'request', 'form', 'beacon', 'ping', 'keep-alive', 'override', 'method-field'])
    expect(writes()).toContain(`load-${way}`);
  expect(writes()).toMatch(/delete\?from=.*load-picture[^]*delete\?from=.*load-redirect|load-redirect/);
  expect(writes()).toMatch(/MESSAGE .*load-socket/);
  expect(writes()).toContain('notes/worker');
  for (const way of [
    'load-prefetch',
    'load-download',
    'load-empty-frame',
    'load-written-frame',
    'load-made-worker',
  ])
    await expect.poll(writes).toContain(way);
  expect(writes()).not.toMatch(takenAway);

  const refused: unknown[] = [];
  view.on('refused', (refusal) => refused.push(refusal));
  await seal(view, application);
  await view.load('about:blank');
  await pause(300); // by now the requests made before have arrived
  const before = application.writes().length;
  await view.load(`${application.address}/roads`);
  await pause(4500); // time for the page's timers
  await view.run(`document.querySelector('button').click()`, { asGesture: true });
  await pause(500);
  expect(application.writes().slice(before)).toEqual([]);
  expect(JSON.stringify(refused)).toContain('load-fetch');
  expect(JSON.stringify(refused)).toContain('notes/worker');

  await view.load(`${application.address}/roads/rules`);
  await view.load(`${application.address}/roads`);
  await pause(500);
  await view.load('about:blank');
  window.destroy();
  await pause(1500);
  expect(application.writes().slice(before)).toEqual([]);
});

test('a page that is too busy to be closed writes nothing afterwards, nor does its worker', async () => {
  const { application, window, view } = await openSource();
  await view.load('about:blank');
  await seal(view, application);
  let refused = 0;
  view.on('refused', () => refused++);
  await view.load(`${application.address}/roads/stocktaking`);
  await pause(3000);
  expect(refused).toBeGreaterThan(10);
  await view.endScripts();
  window.destroy();
  await pause(3000);
  expect(application.writes()).toEqual([]);
}, 60_000);
