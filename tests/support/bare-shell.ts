// The app's real shell (its access to windows and the rest of the desktop) in the test's own process, without the rest
// of the app.
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { serveFiles } from '../../app/src/foundation/serve-files.ts';
import { ownOrigin } from '../../app/src/shared/own-origin.ts';
import { findBrowser } from '../../app/src/shell/browser/find-browser.mjs';
import { openShell } from '../../app/src/shell/open-shell.ts';
import { ownPartition, type WindowOptions } from '../../app/src/shell/types.ts';
import { buildFolder } from './build-folder.ts';
import { makePracticeComputer } from './practice-computer.ts';

/** Opens the app's shell until the test ends. It is headless unless `env` names a display. */
export async function openBareShell(env: Record<string, string> = {}) {
  const computer = makePracticeComputer();
  for (const [name, value] of Object.entries({ ...computer.env, ...env })) vi.stubEnv(name, value);
  const { shell, stop } = openShell({
    buildFolder,
    name: 'practice',
    title: 'Practice',
    browserProgram: findBrowser() ?? '',
    ownChooser: async () => [],
    headless: !env['DISPLAY'],
  });
  onTestFinished(async () => {
    await stop();
    vi.unstubAllEnvs();
    computer.remove();
  });
  shell.app.moveProfile(computer.profile);
  await shell.app.ready();
  shell.partition(ownPartition).serve(ownOrigin, serveFiles(join(buildFolder, 'pages')));

  /** A hidden window that shows this markup. */
  function openWindow(markup: string, options: Partial<WindowOptions> = {}) {
    const window = shell.openWindow({
      title: 'Practice',
      width: 600,
      height: 400,
      page: 'launcher',
      ...options,
    });
    const loaded = new Promise<void>((resolve) => window.page.on('loaded', resolve));
    window.page.load(`data:text/html,${encodeURIComponent(markup)}`);
    return { window, loaded };
  }
  return { shell, computer, openWindow };
}
