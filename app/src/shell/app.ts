// The app's process: allows only one instance, starts the browser, quits and restarts.
import { join } from 'node:path';
import { loaderRecord } from '../foundation/loader-record.ts';
import { startAgain } from '../foundation/start-again.ts';
import { makeEmitter } from './emitter.ts';
import { ownerFolder, profileFolder } from './folders.ts';
import { claimInstance } from './instance-lock.ts';
import type { AppEvents, ShellApp } from './types.ts';

interface AppOptions {
  /** The profile folder's name. */
  name: string;
  buildFolder: string;
  /** Starts the browser. Called when this process has the profile's lock. */
  start(profile: string): Promise<{ version: string }>;
  /** Closes all windows. Returns false if a window refuses. */
  closeWindows(): boolean;
  /** Ends the browser and everything else that keeps this process alive. */
  stop(): Promise<void>;
}

export function makeApp({ name, buildFolder, start, closeWindows, stop }: AppOptions) {
  const events = makeEmitter<AppEvents>();
  let profile = profileFolder(name);
  let started: Promise<{ version: string }> | undefined;
  let version = '';
  let isQuitting = false;
  let isEnding = false;
  /** The app is started again after this process has ended: once for each entry, with these arguments. */
  const nextLaunches: string[][] = [];
  let release = () => {};

  async function end(code: number) {
    if (isEnding) return;
    isEnding = true;
    try {
      events.emit('will-quit');
      await stop();
    } catch (failure) {
      console.error(failure); // only logged, since the process must end to release the lock
    }
    release();
    nextLaunches.forEach(startAgain);
    process.exit(code);
  }

  const app: ShellApp = {
    get version() {
      return version;
    },
    locale: systemLocale(),
    folder(wanted) {
      if (wanted === 'profile') return profile;
      return wanted === 'assets' ? join(buildFolder, 'assets') : ownerFolder(wanted);
    },
    moveProfile: (folder) => void (profile = folder),
    async claimInstance() {
      function tell(args: string[]) {
        // while quitting, the new launch has to wait for the end of this process
        if (isQuitting || isEnding) nextLaunches.push(args);
        else events.emit('second-launch', args);
      }
      const claimed =
        loaderRecord()?.lock.takeOver(tell) ?? (await claimInstance(profile, process.argv.slice(2), tell));
      if (!claimed) return false;
      release = claimed;
      // begins now, since starting the browser takes longest
      started = start(profile);
      started.catch(() => {}); // `ready` reports the failure
      return true;
    },
    async ready() {
      ({ version } = await (started ??= start(profile)));
    },
    quit() {
      isQuitting = true;
      if (isEnding || !events.agreed('before-quit') || !closeWindows()) return;
      void end(0);
    },
    exit: (code) => void end(code),
    relaunch: (args) => void nextLaunches.push(args),
    on: events.on,
  };
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.on(signal, () => events.agreed('end-signal') && app.quit());
  return { app, emit: events.emit };
}

/** The system's language. The browser's start waits for it. */
export function systemLocale(): string {
  if (process.platform === 'linux') {
    // Node reads the same variables, but needs 5 to 10 ms for it
    const { LC_ALL, LC_MESSAGES, LANG } = process.env;
    const named = LC_ALL || LC_MESSAGES || LANG || 'C';
    if (/^(C|POSIX)\b/.test(named)) return 'en-US';
    const [, language, country = ''] = /^([a-z]{2,3})(_[A-Z]{2})?(?:[.]|$)/.exec(named) ?? [];
    if (language) return Intl.getCanonicalLocales(language + country.replace('_', '-'))[0]!;
  }
  const { locale } = Intl.Collator().resolvedOptions();
  return locale === 'und' ? 'en-US' : locale;
}
