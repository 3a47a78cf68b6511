// The first moments of a launch. The browser needs the longest of all, so it is started with the shell alone, and the
// rest of the app is read while it comes up. Whatever is imported here is read before that.
import { recordCrash } from './foundation/crash-log.ts';
import { findBrowser } from './shell/browser/find-browser.mjs';
import { useShell } from './shell/index.ts';
import { openShell } from './shell/open-shell.ts';

export interface AppOptions {
  /** Where the built app lies, with its package description two folders above. */
  buildFolder: string;
  headless?: boolean;
  /** Another file than the built app's own. */
  canvasPage?: string;
  /** Other pages than the built app's own. */
  pagesFolder?: string;
}

/** Resolves once the windows are there; null when this profile's app runs already. */
export function startApp(options: AppOptions) {
  return launch(options).catch((failure: unknown) => {
    // Left to the crash log alone, the process would go on without a window and keep every later launch out.
    console.error(failure);
    recordCrash('main_exception', failure, { where: 'starting' });
    process.exit(1);
  });
}

async function launch({ buildFolder, headless = hasNoDisplay(), canvasPage, pagesFolder }: AppOptions) {
  const browserProgram = findBrowser();
  if (!browserProgram) {
    console.error('Zevovozo needs a Chromium-based browser. Install one, or set QV_BROWSER to its path.');
    process.exit(1);
  }
  const { shell, browser, secrets } = openShell({
    buildFolder,
    name: 'zevovozo-desktop',
    title: 'Zevovozo',
    browserProgram,
    headless,
    ownChooser: async (choice) => (await import('./main.ts')).chooseInOwnWindow(choice),
    textMenuWords: async () => (await import('./main.ts')).textMenuWords(),
  });
  useShell(shell);
  const { app } = shell;
  const movedProfile = process.env['QV_DESKTOP_USERDATA'];
  if (movedProfile) app.moveProfile(movedProfile);
  if (!(await app.claimInstance())) {
    app.exit(0);
    return null;
  }
  const { start } = await import('./main.ts');
  return (await start({ buildFolder, canvasPage, pagesFolder, secrets })) ? browser : null;
}

const hasNoDisplay = () => process.platform === 'linux' && !process.env['DISPLAY'];
