// Starts the browser without a window and installs the windows' page as an Isolated Web App, under an id of our own
// choice: only such a page may hold real page views.
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { freeBytes } from '../../foundation/free-bytes.ts';
import { inTime } from '../../foundation/in-time.ts';
import { serveFiles } from '../../foundation/serve-files.ts';
import { launchBrowser, type Connection } from './pipe.ts';
import type { LoopbackServer } from './loopback-server.ts';

const hostSource = 'http://host.zevovozo.localhost';

/** An app id is 35 bytes in base32: 32 of our choice, then 0 0 2 for "served by a local server". */
function appOrigin(name: string) {
  const bytes = Buffer.concat([createHash('sha256').update(name).digest(), Buffer.from([0, 0, 2])]);
  const bits = [...bytes].map((byte) => byte.toString(2).padStart(8, '0')).join('');
  const letters = (bits.match(/.{5}/g) ?? []).map(
    (five) => 'abcdefghijklmnopqrstuvwxyz234567'[parseInt(five, 2)],
  );
  return `isolated-app://${letters.join('')}`;
}

export const hostOrigin = appOrigin('zevovozo');

/** The browser lacks what the app's windows are made of. */
export class UnfitBrowser extends Error {
  override name = 'UnfitBrowser';
  constructor(version: string) {
    super(
      `Zevovozo needs Chromium, Google Chrome or Microsoft Edge of version 140 or later that may run Isolated Web Apps; ` +
        `this one (${version}) can't show its windows.`,
    );
  }
}

export interface BrowserOptions {
  program: string;
  /** The app's profile; the browser keeps its own data in a folder below. */
  profile: string;
  /** The built files of the windows' page. */
  hostApp: string;
  server: LoopbackServer;
  headless: boolean;
  locale: string;
}

/** On a full disk the browser comes up and never answers; the owner's next click should then find no app that hangs. */
const START_WITHIN_MS = 60_000;
const START_ON_FULL_DISK_WITHIN_MS = 8000;
const NEVER_USED_CLOSES_WITHIN_MS = 1000;
/** With less free, the browser can't write what it begins with. */
const FULL_DISK = 256 * 1024;
/** The browser of a launch that was killed needs a moment to end. Until then it sends every other one away, which exits with 0. */
const OTHER_ENDS_WITHIN_MS = 10_000;

export async function startBrowser(options: BrowserOptions): Promise<Connection> {
  const { hostApp, server } = options;
  server.serve(hostSource, serveFiles(hostApp), { open: true }); // the browser itself asks for them, without cookies
  const since = performance.now();
  for (;;) {
    const connection = await launchWindows(options);
    try {
      if (await comesUp(connection, options.profile)) return connection;
      throw new Error('The browser did not come up. Is the disk full?');
    } catch (failure) {
      const exitCode = await Promise.race([connection.ended, undefined]);
      await connection.close(NEVER_USED_CLOSES_WITHIN_MS);
      if (exitCode !== 0 || performance.now() - since > OTHER_ENDS_WITHIN_MS) throw failure;
      await pause(200);
    }
  }
}

/** A sandboxed frame with a process of its own starts before it can be given the shell's scripts. */
const LATE_FRAMES = 'IsolateSandboxedIframes';

async function comesUp(connection: Connection, profile: string) {
  const prepared = prepare(connection);
  if (await inTime(START_ON_FULL_DISK_WITHIN_MS, prepared)) return true;
  return freeBytes(profile) > FULL_DISK && inTime(START_WITHIN_MS - START_ON_FULL_DISK_WITHIN_MS, prepared);
}

function launchWindows(options: BrowserOptions) {
  return launch(options, join(options.profile, 'browser'), [
    // one such switch only: a second replaces it. By the last, fields of dates and numbers follow the page's language, not the system's
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,UnframedIwa,LangAttributeAwareFormControlUI',
    // a process kept in reserve can't serve a page of a partition; a PDF's toolbar would offer the browser's own cloud; reports
    // that a site asks for are posted by the browser itself, past every filter and also when the page is long gone
    `--disable-features=SpareRendererForSitePerProcess,PdfSaveToDrive,Reporting,NetworkErrorLogging,${LATE_FRAMES}`,
  ]);
}

async function prepare(connection: Connection) {
  const { browser } = connection;
  const install = browser
    .send('PWA.install', { manifestId: `${hostOrigin}/`, installUrlOrBundleUrl: hostSource })
    .catch(async (error: Error) => {
      if (/already installed|browser is gone/.test(error.message)) return;
      console.error(error.message);
      throw new UnfitBrowser((await browser.send('Browser.getVersion')).product);
    });
  await Promise.all([
    install,
    browser.send('Target.setDiscoverTargets', { discover: true }),
    grant(connection, hostOrigin, ['window-management', 'microphone']),
  ]);
  return true;
}

/** The frames of films are taken as fast as they can be drawn; any other page that moves would keep a processor busy. */
const unlimitedFrames = ['--disable-frame-rate-limit', '--disable-gpu-vsync'];

export type HiddenKind = 'pages' | 'films';

/** A further one, for pages that nobody sees. */
export function startHiddenBrowser(options: BrowserOptions, kind: HiddenKind): Promise<Connection> {
  const userData = join(options.profile, kind === 'films' ? 'film-browser' : 'hidden-browser');
  return launch({ ...options, headless: true }, userData, [
    '--mute-audio',
    '--hide-scrollbars',
    '--disable-auto-reload',
    `--disable-features=${LATE_FRAMES}`,
    ...(kind === 'films' ? unlimitedFrames : []),
    '--webrtc-ip-handling-policy=disable_non_proxied_udp', // else a way around the proxy of a page that is cut off
  ]);
}

/** As a browser that speaks the language tells them. */
const languagesOf = (locale: string) => [...new Set([locale, locale.split('-')[0], 'en-US', 'en'])].join(',');

async function launch(
  { program, server, headless, locale }: BrowserOptions,
  userData: string,
  switches: string[],
) {
  const [port, letters] = await Promise.all([server.port, lettersOfNames(locale)]);
  const isRoot = process.getuid?.() === 0; // the sandbox cannot run as root
  return launchBrowser(
    program,
    [
      `--user-data-dir=${userData}`,
      `--lang=${locale}`,
      `--accept-lang=${languagesOf(locale)}`, // without a pack for it, pages would hear of English alone
      '--no-startup-window',
      '--no-first-run',
      '--no-default-browser-check',
      '--password-store=basic',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-default-apps',
      '--disable-sync',
      '--disable-renderer-backgrounding',
      '--disable-backgrounding-occluded-windows',
      ...switches,
      `--host-resolver-rules=MAP *.zevovozo.localhost 127.0.0.1:${port}`, // no port in origins: storage survives a new one
      ...(headless
        ? ['--headless=new', '--screen-info={1440x900}']
        : process.platform === 'linux'
          ? ['--ozone-platform=x11']
          : []),
      ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
    ],
    { ...process.env, ...letters, ...prepareDesktopFiles(userData) },
  );
}

/**
 * Where the system's locale is missing or not installed, the browser knows only English letters: files with any other in
 * their names can't be attached, and nobody is told.
 */
async function lettersOfNames(locale: string): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux') return {};
  const asked = await promisify(execFile)('locale', ['charmap']).catch(() => undefined);
  if (!asked || asked.stdout.trim() === 'UTF-8') return {};
  return { LC_ALL: 'C.UTF-8', LANGUAGE: locale.replace('-', '_') }; // the one would else decide the language too
}

/** Lasts until the browser ends. */
export async function grant({ browser }: Connection, origin: string, permissions: string[]) {
  await Promise.all(
    permissions.map((name) =>
      browser.send('Browser.setPermission', { origin, permission: { name }, setting: 'granted' }),
    ),
  );
}

/** Installing writes menu entries, which would land in the owner's menus but for folders of our own. */
function prepareDesktopFiles(userData: string): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return {};
  const folder = join(userData, 'desktop-files');
  mkdirSync(join(folder, 'gtk-3.0'), { recursive: true, mode: 0o700 });
  // else small marks are painted over unframed windows
  writeFileSync(join(folder, 'gtk-3.0', 'settings.ini'), '[Settings]\ngtk-decoration-layout=:\n');
  const programs = join(folder, 'programs');
  mkdirSync(programs, { recursive: true });
  // these scripts of the system take seconds, and write one entry into the home folder all the same
  const installers = ['xdg-desktop-menu', 'xdg-icon-resource', 'xdg-mime'];
  // with these a frame of any site could start the owner's mail program, and nobody here would be asked
  const openers = ['xdg-email', 'xdg-open'];
  for (const name of [...installers, ...openers]) {
    writeFileSync(join(programs, name), '#!/bin/sh\n', { mode: 0o700 });
  }
  return { XDG_DATA_HOME: folder, XDG_CONFIG_HOME: folder, PATH: `${programs}:${process.env['PATH']}` };
}
