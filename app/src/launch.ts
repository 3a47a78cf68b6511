// The first moments of a launch. The browser needs the longest of all, so it is started with the shell alone, and the
// rest of the app is read while it comes up. Whatever is imported here is read before that.
import { recordCrash } from './foundation/crash-log.ts';
import { loaderRecord } from './foundation/loader-record.ts';
import { messageOf } from './shared/error-mark.ts';
import { systemLocale } from './shell/app.ts';
import { findBrowser } from './shell/browser/find-browser.mjs';
import { profileFolder } from './shell/folders.ts';
import { useShell } from './shell/index.ts';
import { openShell } from './shell/open-shell.ts';

export interface AppOptions {
  /** Where the built app lies, two folders below the checkout, or one below the root of its payload. */
  buildFolder: string;
  headless?: boolean;
  /** Another file than the built app's own. */
  canvasPage?: string;
  /** Other pages than the built app's own. */
  pagesFolder?: string;
}

const NAME = 'zevovozo-desktop';

/** An update whose code can't be read. The loader gives it up at once, and brings the installed version back. */
class BrokenUpdate extends Error {}

/** Resolves once the windows are there; null when this profile's app runs already. */
export function startApp(options: AppOptions) {
  return launch(options).catch(async (failure: unknown) => {
    if (failure instanceof BrokenUpdate) throw failure;
    // Left to the crash log alone, the process would go on without a window and keep every later launch out.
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
    await app.ready().then(stop, stop); // the next start needs the browser's profile
    throw new BrokenUpdate(messageOf(cause), { cause });
  });
  const startsHidden = () => process.argv.includes('--hidden') && launches === 1;
  return (await start({ buildFolder, canvasPage, pagesFolder, secrets, startsHidden, sayWhyItEnds }))
    ? browser
    : null;
}

/** Whoever starts the app by its icon sees no terminal. */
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
