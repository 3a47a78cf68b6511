// The life of the app as the desktop sees it: one instance, ready, quitting, starting again.
import { join } from 'node:path';
import { loaderRecord } from '../foundation/loader-record.ts';
import { startAgain } from '../foundation/start-again.ts';
import { makeEmitter } from './emitter.ts';
import { ownerFolder, profileFolder } from './folders.ts';
import { claimInstance } from './instance-lock.ts';
import type { AppEvents, ShellApp } from './types.ts';

export interface AppOptions {
  /** The profile folder's name. */
  name: string;
  buildFolder: string;
  /** Starts the browser once this launch has the profile for itself. */
  start(profile: string): Promise<{ version: string }>;
  /** Closes every window; false when one of them refuses. */
  closeWindows(): boolean;
  /** Ends the browser and whatever else would keep this process alive. */
  stop(): Promise<void>;
}

export function makeApp({ name, buildFolder, start, closeWindows, stop }: AppOptions) {
  const events = makeEmitter<AppEvents>();
  let profile = profileFolder(name);
  let started: Promise<{ version: string }> | undefined;
  let version = '';
  let isQuitting = false;
  let isEnding = false;
  /** Started once the profile is free. Of several one runs, and hears of the others. */
  const nextLaunches: string[][] = [];
  let release = () => {};

  async function end(code: number) {
    if (isEnding) return;
    isEnding = true;
    try {
      events.emit('will-quit');
      await stop();
    } catch (failure) {
      console.error(failure); // a process that stays would keep every later launch out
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
        // the window that it asks for would go with this process
        if (isQuitting || isEnding) nextLaunches.push(args);
        else events.emit('second-launch', args);
      }
      const claimed =
        loaderRecord()?.lock.takeOver(tell) ?? (await claimInstance(profile, process.argv.slice(2), tell));
      if (!claimed) return false;
      release = claimed;
      // the browser needs the longest of all, so it starts while the app still opens its files
      started = start(profile);
      started.catch(() => {}); // told by `ready`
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

/** Node takes an empty `LC_ALL` for a language, "und"; the system goes on to `LANG`. */
export function systemLocale(): string {
  const { locale } = Intl.Collator().resolvedOptions(); // the quickest to ask; the browser's start waits for it
  if (locale !== 'und') return locale;
  return /^[a-z]{2,3}(_[A-Z]{2})?/.exec(process.env['LANG'] ?? '')?.[0].replace('_', '-') ?? 'en-US';
}
