// An installed app on a practice computer, with a platform that publishes versions for it.
import { dirname, join } from 'node:path';
import { readState } from '../../app/src/loader/staged-state.ts';
import { startPracticePlatform } from '../../practice-platform/index.ts';
import { loaderOf } from '../../tools/payload.ts';
import { drivenCodeOf, makePracticeInstallation } from '../../tools/practice-installation.ts';
import { takeHoldOf, type AppUnderTest } from '../support/app.ts';
import { buildFolder } from '../support/build-folder.ts';
import {
  asPracticeApp,
  startPracticeApp,
  type PracticeApp,
  type PracticeOptions,
} from '../support/practice-app.ts';
import { makePracticeComputer } from '../support/practice-computer.ts';
import { startPracticeBus, startPracticeKeyring } from '../support/practice-desktop.ts';
import { awaitRestarts, endHolderOf } from '../support/restarted-app.ts';

export async function installApp() {
  const computer = makePracticeComputer();
  const platform = await startPracticePlatform();
  const { profile } = computer;
  const workshop = join(dirname(profile), 'workshop');
  const installation = await makePracticeInstallation(workshop, drivenCodeOf(buildFolder));
  const releases = await platform.area('releases');
  releases.useWorkshop(workshop);

  let tellRestarted: (app: Promise<AppUnderTest>) => void;
  const stopListening = awaitRestarts(profile, (child) => tellRestarted(takeHoldOf(child)));
  // the keyring needs a bus; without a keyring the owner would be signed out by each restart
  const bus = await startPracticeBus();
  if (!bus) throw new Error('An installed app needs the practice desktop’s bus');
  const env = { TMPDIR: dirname(profile), DBUS_SESSION_BUS_ADDRESS: bus.address };
  const usualBus = process.env['DBUS_SESSION_BUS_ADDRESS'] ?? '';
  process.env['DBUS_SESSION_BUS_ADDRESS'] = bus.address;
  const keyring = await startPracticeKeyring();
  process.env['DBUS_SESSION_BUS_ADDRESS'] = usualBus;

  return {
    computer,
    platform,
    releases,
    installation,
    workshop,
    state: () => readState(join(profile, 'updates')),
    launch: (options: PracticeOptions = {}) =>
      startPracticeApp({ platform, computer, env, loader: loaderOf(installation), ...options }),
    /** Calls `cause`, after which the app has to restart itself. Resolves with the new app. */
    async restartedBy(cause: () => Promise<unknown>): Promise<PracticeApp> {
      const coming = new Promise<AppUnderTest>((resolve) => (tellRestarted = resolve));
      await cause();
      const app = await coming;
      return asPracticeApp(app, platform, computer, app.quit);
    },
    async remove() {
      await endHolderOf(profile);
      stopListening();
      keyring.stop();
      bus.stop();
      await platform.stop();
      computer.remove();
    },
  };
}
