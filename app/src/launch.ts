// Starts the browser, which takes longest, and loads the rest of the app meanwhile. Import as little as possible here,
// since it delays the browser.
import { recordCrash } from './foundation/crash-log.ts';
import { loaderRecord } from './foundation/loader-record.ts';
import { messageOf } from './shared/error-mark.ts';
import { systemLocale } from './shell/app.ts';
import { findBrowser } from './shell/browser/find-browser.mjs';
import { profileFolder } from './shell/folders.ts';
import { useShell } from './shell/index.ts';
import { openShell } from './shell/open-shell.ts';

interface AppOptions {
  /** The folder of the built app: two levels below the checkout, or one below the folder of an installed version. */
  buildFolder: string;
  headless?: boolean;
  /** The path of a file to show in place of the built live team page. */
  canvasPage?: string;
  /** The path of a folder to use in place of that with the built pages. */
  pagesFolder?: string;
}

const NAME = 'zevovozo-desktop';

/** Thrown if the code of an update can't be loaded. The loader then starts the installed version. */
class BrokenUpdate extends Error {}

/** Starts the app. Resolves when the windows are open; with null if the app is running already. */
export function startApp(options: AppOptions) {
  return launch(options).catch(async (failure: unknown) => {
    if (failure instanceof BrokenUpdate) throw failure;
    // ends the process, which would otherwise keep the lock without having a window
    console.error(failure);
    recordCrash('main_exception', failure, { where: 'starting' });
    await sayWhy(failure, options);
    process.exit(1);
  });
}

async function launch({ buildFolder, headless = hasNoDisplay(), canvasPage, pagesFolder }: AppOptions) {
  const browserProgram = findBrowser();
  if (!browserProgram) {
    console.error('Zevovozo needs a Chromium-based browser. Install one, or set QV_BROWSER to its path.');
    await sayWhy('no-browser', { headless });
    process.exit(1);
  }
  const sayWhyItEnds = (cause: unknown) => sayWhy(cause, { headless });
  const { shell, browser, secrets, stop } = openShell({
    buildFolder,
    name: NAME,
    title: 'Zevovozo',
    browserProgram,
    headless,
    ownChooser: async (choice) => (await import('./main.ts')).chooseInOwnWindow(choice),
    sayWhyItEnds,
    textMenuWords: async () => (await import('./main.ts')).textMenuWords(),
  });
  useShell(shell);
  const { app } = shell;
  const movedProfile = process.env['QV_DESKTOP_USERDATA'];
  if (movedProfile) app.moveProfile(movedProfile);
  let launches = 1;
  app.on('second-launch', () => void launches++);
  if (!(await app.claimInstance())) {
    app.exit(0);
    return null;
  }
  const { start } = await import('./main.ts').catch(async (cause: unknown) => {
    if (loaderRecord()?.running.source !== 'update') throw cause;
    await app.ready().then(stop, stop); // the browser must release its profile for the next start
    throw new BrokenUpdate(messageOf(cause), { cause });
  });
  const startsHidden = () => process.argv.includes('--hidden') && launches === 1;
  return (await start({ buildFolder, canvasPage, pagesFolder, secrets, startsHidden, sayWhyItEnds }))
    ? browser
    : null;
}

/** Shows the owner a dialog that says why the app can't start or has to end, since there may be no terminal. */
async function sayWhy(cause: unknown, { headless = hasNoDisplay() }: Pick<AppOptions, 'headless'>) {
  if (headless) return;
  try {
    const profile = process.env['QV_DESKTOP_USERDATA'] || profileFolder(NAME);
    const { tellStartFailure } = await import('./main.ts');
    await tellStartFailure(cause, { profile, locale: systemLocale() });
  } catch (failure) {
    console.error(failure);
  }
}

const hasNoDisplay = () => process.platform === 'linux' && !process.env['DISPLAY'];
