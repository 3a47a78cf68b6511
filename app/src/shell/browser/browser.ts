// Starts the browser without a window, and installs the page for the app's windows (`host-app/`) as an Isolated Web
// App: only such a page may contain other web pages as views.
import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { freeBytes } from '../../foundation/free-bytes.ts';
import { inTime } from '../../foundation/in-time.ts';
import { serveFiles } from '../../foundation/serve-files.ts';
import { launchBrowser, type Connection } from './pipe.ts';
import type { LoopbackServer } from './loopback-server.ts';

const hostSource = 'http://host.zevovozo.localhost';

/** The origin of an Isolated Web App: 32 bytes that we choose, then 0 0 2 for "served by a local server", in base32. */
function appOrigin(name: string) {
  const bytes = Buffer.concat([createHash('sha256').update(name).digest(), Buffer.from([0, 0, 2])]);
  const bits = [...bytes].map((byte) => byte.toString(2).padStart(8, '0')).join('');
  const letters = (bits.match(/.{5}/g) ?? []).map(
    (five) => 'abcdefghijklmnopqrstuvwxyz234567'[parseInt(five, 2)],
  );
  return `isolated-app://${letters.join('')}`;
}

export const hostOrigin = appOrigin('zevovozo');

/** Thrown if the browser can't install or run Isolated Web Apps. */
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

/** Time limits for the start, and for closing a browser that failed to start: on a full disk it never answers. */
const START_WITHIN_MS = 60_000;
const START_ON_FULL_DISK_WITHIN_MS = 8000;
const NEVER_USED_CLOSES_WITHIN_MS = 1000;
/** With less free space than this the browser can't start. */
const FULL_DISK = 256 * 1024;
/** How long the start is repeated while the browser of an earlier, killed launch is still ending. */
const OTHER_ENDS_WITHIN_MS = 10_000;

export async function startBrowser(options: BrowserOptions) {
  const { hostApp, server } = options;
  // open to requests without cookies, because the browser itself fetches these files
  server.serve(hostSource, serveFiles(hostApp), { open: true });
  const since = performance.now();
  for (;;) {
    const connection = await launchWindows(options);
    askFirst(await server.port);
    try {
      const version = await comesUp(connection, options.profile);
      if (version) return { connection, version };
      throw new Error('The browser did not come up. Is the disk full?');
    } catch (failure) {
      const exitCode = await Promise.race([connection.ended, undefined]);
      await connection.close(NEVER_USED_CLOSES_WITHIN_MS);
      if (exitCode !== 0 || performance.now() - since > OTHER_ENDS_WITHIN_MS) throw failure;
      await pause(200);
    }
  }
}

/** Asks the server for a page. Its first answer takes 20 ms, and the browser's first request shouldn't wait for that. */
function askFirst(port: number) {
  const request = { host: '127.0.0.1', port, headers: { host: new URL(hostSource).host } };
  get(request, (answer) => answer.resume()).on('error', () => {});
}

/** Features that are switched off in every browser that the app starts. */
const UNSAFE = [
  // sandboxed frames with a process of their own would run before `pages.ts` has added its guard scripts to them
  'IsolateSandboxedIframes',
  // the browser itself sends reports and sign-in requests for sites, past all request filters
  ...['Reporting', 'NetworkErrorLogging', 'FedCm'],
  // if a page in a view asked for a digital credential, the whole browser would crash
  ...['WebIdentityDigitalCredentials', 'WebIdentityDigitalCredentialsCreation'],
];

/** Returns the browser's version once it is ready; undefined if that takes too long. */
async function comesUp(connection: Connection, profile: string) {
  const prepared = prepare(connection);
  const soon = await inTime(START_ON_FULL_DISK_WITHIN_MS, prepared);
  if (soon || freeBytes(profile) <= FULL_DISK) return soon;
  return inTime(START_WITHIN_MS - START_ON_FULL_DISK_WITHIN_MS, prepared);
}

function launchWindows(options: BrowserOptions) {
  return launch(options, join(options.profile, 'browser'), [
    // one switch for all, since the browser reads only one; the last feature lets date and number fields follow `lang`
    '--enable-features=IsolatedWebApps,IsolatedWebAppDevMode,UnframedIwa,LangAttributeAwareFormControlUI',
    // a spare process can't show a page that has its own storage (a partition), and the PDF toolbar would offer a cloud
    // service
    `--disable-features=SpareRendererForSitePerProcess,PdfSaveToDrive,${UNSAFE.join()}`,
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
  const [{ product }] = await Promise.all([
    browser.send('Browser.getVersion'),
    install,
    browser.send('Target.setDiscoverTargets', { discover: true }),
    grant(connection, hostOrigin, ['window-management', 'microphone']),
  ]);
  return product;
}

/** For making films, whose frames are taken as fast as possible. Other animated pages would use a whole processor. */
const unlimitedFrames = ['--disable-frame-rate-limit', '--disable-gpu-vsync'];

export type HiddenKind = 'pages' | 'films';

/** Starts another browser, for pages that are never shown. */
export function startHiddenBrowser(options: BrowserOptions, kind: HiddenKind): Promise<Connection> {
  const userData = join(options.profile, kind === 'films' ? 'film-browser' : 'hidden-browser');
  return launch({ ...options, headless: true }, userData, [
    '--mute-audio',
    '--hide-scrollbars',
    '--disable-auto-reload',
    `--disable-features=${UNSAFE.join()}`,
    ...(kind === 'films' ? unlimitedFrames : []),
    '--webrtc-ip-handling-policy=disable_non_proxied_udp', // otherwise WebRTC could bypass the proxy
  ]);
}

/** The value of `Accept-Language` for a browser in this language. */
const languagesOf = (locale: string) => [...new Set([locale, locale.split('-')[0], 'en-US', 'en'])].join(',');

async function launch(
  { program, server, headless, locale }: BrowserOptions,
  userData: string,
  switches: string[],
) {
  const port = await server.port;
  const isRoot = process.getuid?.() === 0; // the browser's sandbox can't run as root
  const isLinux = process.platform === 'linux';
  return launchBrowser(
    isLinux ? '/bin/sh' : program,
    [
      ...(isLinux ? ['-c', withUtf8, locale.replace('-', '_'), program] : []),
      `--user-data-dir=${userData}`,
      `--lang=${locale}`,
      // without this switch, and without an installed language pack, pages would only get English
      `--accept-lang=${languagesOf(locale)}`,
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
      // lets the app's origins have no port in their addresses, so that they keep their storage when the server's port
      // changes
      `--host-resolver-rules=MAP *.zevovozo.localhost 127.0.0.1:${port}`,
      ...(headless
        ? ['--headless=new', '--screen-info={1440x900}']
        : isLinux
          ? ['--ozone-platform=x11']
          : []),
      ...(isRoot ? ['--no-sandbox', '--test-type'] : []),
    ],
    { ...process.env, ...prepareDesktopFiles(userData) },
  );
}

/**
 * A script that starts a program with its arguments. Its first argument is the language. Without a UTF-8 locale the
 * browser can't open non-ASCII file names. `LANGUAGE` keeps the language, which `LC_ALL` would change too.
 */
const withUtf8 = `case $(locale charmap) in
  UTF-8 | '') ;;
  *) export LC_ALL=C.UTF-8 LANGUAGE="$0" ;;
esac
exec "$@"`;

/** Grants permissions to an origin until the browser ends. */
export async function grant({ browser }: Connection, origin: string, permissions: string[]) {
  await Promise.all(
    permissions.map((name) =>
      browser.send('Browser.setPermission', { origin, permission: { name }, setting: 'granted' }),
    ),
  );
}

/** Environment variables that keep the browser from adding entries to the owner's desktop menus. */
function prepareDesktopFiles(userData: string): NodeJS.ProcessEnv {
  if (process.platform !== 'linux') return {};
  const folder = join(userData, 'desktop-files');
  mkdirSync(join(folder, 'gtk-3.0'), { recursive: true, mode: 0o700 });
  // without this setting, small icons appear on unframed windows
  writeFileSync(join(folder, 'gtk-3.0', 'settings.ini'), '[Settings]\ngtk-decoration-layout=:\n');
  const programs = join(folder, 'programs');
  mkdirSync(programs, { recursive: true });
  // the browser runs these programs to add itself to the desktop's menus. Empty scripts replace them, since they take
  // seconds, and write into the home folder in spite of the variables returned below.
  const installers = ['xdg-desktop-menu', 'xdg-icon-resource', 'xdg-mime'];
  // these programs are replaced too, since any site could start the owner's mail program by them
  const openers = ['xdg-email', 'xdg-open'];
  for (const name of [...installers, ...openers]) {
    writeFileSync(join(programs, name), '#!/bin/sh\n', { mode: 0o700 });
  }
  return { XDG_DATA_HOME: folder, XDG_CONFIG_HOME: folder, PATH: `${programs}:${process.env['PATH']}` };
}
