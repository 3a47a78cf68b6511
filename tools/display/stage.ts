// All that runs for one display: screen, window manager, bus, notices, tray, practice platform, and the app.
import { spawn } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { connectDisplay } from '../../app/src/shell/desktop/x11.ts';
import { practiceAccounts, startPracticePlatform } from '../../practice-platform/index.ts';
import { firstView, startApp, takeHoldOf, type AppUnderTest } from '../../tests/support/app.ts';
import { askHost } from '../../tests/support/ask-host.ts';
import { makePracticeComputer } from '../../tests/support/practice-computer.ts';
import {
  startPracticeBus,
  startPracticeDisplay,
  startPracticeKeyring,
  startPracticeTray,
} from '../../tests/support/practice-desktop.ts';
import { installStandIns, practiceServers } from '../../tests/support/practice-programs.ts';
import { signInProfile } from '../../tests/support/practice-session.ts';
import { awaitRestarts, endHolderOf } from '../../tests/support/restarted-app.ts';
import { loaderOf } from '../payload.ts';
import { drivenCodeOf, makePracticeInstallation } from '../practice-installation.ts';

interface StageOptions {
  folder: string;
  build: string;
  screen: string;
  signedOut: boolean;
  hasTray: boolean;
  installed: boolean;
}

export type Stage = Awaited<ReturnType<typeof openStage>>;

export async function openStage(options: StageOptions) {
  const { folder, build, screen: size, signedOut, hasTray, installed } = options;
  const computer = makePracticeComputer();
  installStandIns(computer.programs).signOutProgram('codex');
  computer.changeSettings({ local_mcp_custom: practiceServers(computer.programs) });
  const [bus, screen] = await Promise.all([startPracticeBus(), startPracticeDisplay({ size })]);
  // Cleans up however this process ends. The app and the notification service need no stopping: they exit when the
  // screen and the bus are gone.
  process.on('exit', () => {
    for (const part of [screen, bus]) part?.stop();
    computer.remove();
    rmSync(build, { recursive: true, force: true });
  });
  if (!bus || !screen) throw new Error('The desktop did not start');
  const env = { ...computer.env, DISPLAY: screen.address, DBUS_SESSION_BUS_ADDRESS: bus.address };
  Object.assign(process.env, env, { DRIVEN_REAL_FOCUS: '1' });

  spawn('dunst', { stdio: 'ignore' });
  const [display, tray, platform] = await Promise.all([
    connectDisplay(),
    hasTray ? startPracticeTray() : null,
    startPracticePlatform({ folder: join(folder, 'practice') }),
    startPracticeKeyring(),
  ]);
  if (!display) throw new Error('The display does not answer');
  platform.addLargeBusiness();
  platform.addSchool();
  platform.addNewBusiness();
  platform.addOtherBusinesses();
  platform.addReadyWaiting();
  computer.changeSettings({ realtime_origin: platform.address });
  if (!signedOut) signInProfile(computer.profile, platform.sessionToken(practiceAccounts[0]!.email));

  const workshop = join(folder, 'installed');
  const installation = installed ? await makePracticeInstallation(workshop, drivenCodeOf(build)) : undefined;
  const loader = installation && loaderOf(installation);
  (await platform.area('releases')).useWorkshop(workshop);

  /**
   * Runs a script in the page that fills the main window and contains all its other pages (`shell/host-app/host.js`).
   */
  const inHost = (script: string, child = app.process): Promise<unknown> => askHost(child, script);

  const launch = () =>
    startApp({ platform: platform.address, profile: computer.profile, build, loader, env }).then(whenShown);

  async function whenShown(started: AppUnderTest) {
    await firstView(started.page);
    // the first call of `inHost` finds the main window's page, so it must come while the app has no other window
    await inHost('0', started.process);
    return started;
  }
  let app: AppUnderTest = await launch();
  awaitRestarts(computer.profile, (child) =>
    takeHoldOf(child)
      .then(whenShown)
      .then((restarted) => (app = restarted), console.error),
  );

  return {
    folder,
    computer,
    display,
    tray,
    platform,
    installation,
    inHost,
    app: () => app,
    /**
     * Starts the app as a desktop icon would. If the app is open already, the new process ends; otherwise it connects
     * to this process.
     */
    launchByItself(args: string[]) {
      const own = {
        ...process.env,
        QV_DESKTOP_PLATFORM: platform.address,
        QV_DESKTOP_AVATAR_SCRIPT: `${platform.address}/practice/avatars/player.js`,
        QV_DESKTOP_CHECKOUT_HOST: 'checkout.practice.example',
        QV_DESKTOP_USERDATA: computer.profile,
      };
      spawn(process.execPath, [loader ?? join(build, 'driven-app.mjs'), ...args], {
        env: own,
        stdio: 'ignore',
      });
    },
    async restart() {
      await app.quit();
      await endHolderOf(computer.profile);
      app = await launch();
    },
    async close() {
      await app.quit();
      await platform.stop();
    },
  };
}
