// `npm start`: installs what is missing, builds, and runs the app on a practice platform, signed in as its owner.
// `--signed-out` begins with the sign-in form; `--platform URL` uses a real platform and the owner's normal profile.
// `--installed` runs an installation through its loader, on a profile of its own, to try updates.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, rmSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { installMissing } from './install.mjs';

const { values: options } = parseArgs({
  options: {
    platform: { type: 'string' },
    'signed-out': { type: 'boolean' },
    installed: { type: 'boolean' },
  },
});
process.env.QV_BROWSER = await installMissing();

// From here on there are packages, and TypeScript can be imported.
await import('./typescript.mjs');
const { build, buildFolder, localFolder } = await import('./build.mjs');
const { claimInstance, lockHolder } = await import('../app/src/shell/instance-lock.ts');
const { profileFolder } = await import('../app/src/shell/folders.ts');

if (options.platform) await checkAddress(options.platform);
const workshop = join(localFolder, 'installed');
const usualProfile = options.platform ? profileFolder('zevovozo-desktop') : join(localFolder, 'profile');
const profile = options.installed ? join(workshop, 'profile') : usualProfile;
const release = await claimInstance(profile, [], () => {});
if (!release) {
  console.log('The app is already running. Bringing its window to the front.');
  process.exit();
}
release();
await build();
const hasDisplay = process.platform !== 'linux' || process.env.DISPLAY;
const loader = options.installed ? await install() : undefined;

let app;
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => (app ? app.kill() : process.exit(1)));
}
const platform = options.platform ?? (await startPractice());
if (process.getuid?.() === 0) console.log('Running as root, so the browser’s sandbox is off.');
app = hasDisplay ? startInWindow() : await startUnseen();
console.log('Press Ctrl+C to quit.');
const [code] = await once(app, 'exit');
process.exit(loader && (await followRestarts()) ? 0 : (code ?? 1));

/**
 * Makes an installation and returns its loader. Without a display it contains the test driver, with which this command
 * saves a screenshot of the app.
 */
async function install() {
  const { drivenCodeOf, makePracticeInstallation } = await import('./practice-installation.ts');
  const { loaderOf } = await import('./payload.ts');
  const folder = await makePracticeInstallation(workshop, hasDisplay ? undefined : drivenCodeOf(buildFolder));
  console.log(`Installation:      ${folder}\nPublish newer versions on the practice platform’s page.`);
  return loaderOf(folder);
}

/**
 * Waits until an app that has restarted itself ends. Such an app isn't a child of this process, but it locks the
 * profile. Returns false if the app didn't restart.
 */
async function followRestarts() {
  let [hasRestarted, isEnding] = [false, app.killed];
  let holder;
  app = { kill: () => ((isEnding = true), holder && process.kill(holder)) };
  if (!hasDisplay) {
    const { awaitRestarts } = await import('../tests/support/restarted-app.ts');
    const stopListening = awaitRestarts(profile, () => {}); // the restarted app ends itself if no test driver listens
    process.on('exit', stopListening);
  }
  for (let lastSeen = Date.now(); Date.now() - lastSeen < 4000 && (holder || !isEnding); await pause(100)) {
    holder = await lockHolder(profile);
    if (holder) [hasRestarted, lastSeen] = [true, Date.now()];
  }
  return hasRestarted;
}

async function checkAddress(address) {
  const { platformAddress } = await import('../app/src/platform/address.ts');
  try {
    platformAddress(address);
  } catch {
    console.error(
      `A platform's address begins with https://, or is on this computer; "${address}" does neither.`,
    );
    process.exit(1);
  }
}

function startInWindow() {
  const env = { ...process.env, QV_DESKTOP_PLATFORM: platform, QV_DESKTOP_USERDATA: profile };
  return spawn(process.execPath, [loader ?? join(buildFolder, 'main.mjs')], { env, stdio: 'inherit' });
}

async function startUnseen() {
  console.log('No display found, so the app is running without a window.');
  const { firstView, startApp } = await import('../tests/support/app.ts');
  const { page, process: child } = await startApp({ platform, profile, loader });
  child.stderr.pipe(process.stderr);
  await firstView(page);
  await page.waitForTimeout(500); // time for the open conversation to load; nothing in the page tells when it has
  const picture = join(localFolder, 'window.png');
  await page.screenshot({ path: picture });
  console.log(`Screenshot: ${picture}`);
  return child;
}

/** Starts the practice platform, unless one runs, and prepares the app's profile for it. Resolves with its address. */
async function startPractice() {
  const { practiceAccounts, practicePort } = await import('../practice-platform/index.ts');
  const { signInProfile } = await import('../tests/support/practice-session.ts');
  const address = `http://127.0.0.1:${practicePort}`;
  const [{ email, password }] = practiceAccounts;
  const signIn = async () => {
    const headers = { 'content-type': 'application/json' };
    const body = JSON.stringify({ email, password });
    const answer = await fetch(`${address}/api/auth/login`, { method: 'POST', headers, body });
    return /qve2_session=([^;]+)/.exec(answer.headers.get('set-cookie') ?? '')?.[1];
  };

  let token;
  try {
    token = await signIn();
  } catch {
    const server = spawn(
      process.execPath,
      [
        join(buildFolder, 'practice-platform.mjs'),
        '--port',
        practicePort,
        '--folder',
        join(localFolder, 'practice'),
      ],
      {
        stdio: ['ignore', 'pipe', 'inherit'],
      },
    );
    process.on('exit', () => server.kill());
    await once(server.stdout, 'data');
    token = await signIn();
  }
  if (!token) {
    console.error(`Port ${practicePort} is in use. Close the program that’s using it and try again.`);
    process.exit(1);
  }
  console.log(`Practice platform: ${address}\nPractice account:  ${email}, password "${password}"`);

  const { oldAppPort, practiceClerk } = await import('../practice-platform/old-app/application.ts');
  const { name, password: word, code } = practiceClerk;
  console.log(
    `Old application:   http://127.0.0.1:${oldAppPort}, user "${name}", password "${word}", code ${code}`,
  );

  if (options['signed-out']) rmSync(join(profile, 'session.bin'), { force: true });
  else signInProfile(profile, token);
  await addPracticeSettings(address);
  process.env.QV_DESKTOP_AVATAR_SCRIPT ??= `${address}/practice/avatars/player.js`;
  process.env.QV_DESKTOP_CHECKOUT_HOST ??= 'checkout.practice.example';
  return address;
}

/** Puts stand-ins for AI programs first on the search path, so that practice agents don't use a real account. */
async function addPracticeSettings(address) {
  const { installStandIns, practiceServers } = await import('../tests/support/practice-programs.ts');
  const { changeJson } = await import('../app/src/foundation/json-file.ts');
  const programs = join(localFolder, 'programs');
  const isFirstTime = !existsSync(programs);
  const { signOutProgram } = installStandIns(programs);
  if (isFirstTime) signOutProgram('codex');
  process.env.PATH = programs + delimiter + process.env.PATH;
  const local_mcp_custom = practiceServers(programs);
  // calls with a voice model reach the practice platform as well
  const realtime_origin = address;
  changeJson(join(profile, 'config.json'), (settings) => ({
    local_mcp_custom,
    ...settings,
    realtime_origin,
  }));
}
