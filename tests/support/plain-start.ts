// Starts the app as its owner does, with no test driver attached. The pages of a copy of the build contain a small
// script: when the first view is painted, it sends the platform a request whose path contains the time.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, cpSync, mkdtempSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { practiceAccounts, type PracticePlatform } from '../../practice-platform/index.ts';
import { buildFolder } from './build-folder.ts';
import { memoryOf, settling } from './bare-window.ts';
import type { PracticeComputer } from './practice-computer.ts';
import { signInProfile } from './practice-session.ts';

/** Reports the time at which the agents and the message box are there and the page's largest part is painted. */
const probe = `;{
  let largest = 0;
  const note = (list) => (largest = list.getEntries().at(-1).startTime);
  new PerformanceObserver(note).observe({ type: 'largest-contentful-paint', buffered: true });
  const watch = new MutationObserver(() => {
    if (!document.querySelector('#agent-list [data-agent]') || !document.querySelector('#input:enabled')) return;
    watch.disconnect();
    requestAnimationFrame(() => {
      const usable = performance.now();
      const tell = () => qv2.inBusiness('default').agentGet('painted-' + Math.round(performance.timeOrigin + Math.max(usable, largest)));
      setTimeout(() => tell().catch(() => {}), ${settling});
    });
  });
  watch.observe(document, { subtree: true, childList: true, attributeFilter: ['disabled'] });
}`;

export function preparePlainStart() {
  // in the same folder as the usual build, because the app's code reads files from the folders above it
  const build = mkdtempSync(join(process.cwd(), '.local', 'probed-'));
  cpSync(buildFolder, build, { recursive: true });
  appendFileSync(join(build, 'pages', 'theme.js'), probe);

  /** `firstView` is in milliseconds from the start of the process. */
  async function measure(
    platform: PracticePlatform,
    { profile, env }: PracticeComputer,
    entry = join(build, 'main.mjs'),
  ) {
    signInProfile(profile, platform.sessionToken(practiceAccounts[0]!.email));
    const before = platform.requests().length;
    const told = () =>
      platform
        .requests()
        .slice(before)
        .map(({ path }) => Number(/painted-(\d+)/.exec(path)?.[1]))
        .find(Boolean);

    const started = Date.now();
    const app = spawn(process.execPath, [entry], {
      env: { ...process.env, ...env, QV_DESKTOP_PLATFORM: platform.address, QV_DESKTOP_USERDATA: profile },
      stdio: ['ignore', 'ignore', 'inherit'],
    });
    const ended = once(app, 'exit');
    try {
      while (!told()) {
        if (Date.now() - started > 30_000) throw new Error('The first view never came');
        await pause(100);
      }
      return { firstView: told()! - started, memory: memoryOf(app.pid!) };
    } finally {
      app.kill();
      await ended;
    }
  }

  return { build, measure, remove: () => rmSync(build, { recursive: true, force: true }) };
}
