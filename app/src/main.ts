// Starts the parts of the app in their order, connects them, and ends them when the app quits.
import { join } from 'node:path';
import { setImmediate as endOfTurn } from 'node:timers/promises';
import { version as checkoutVersion } from '../../package.json';
import { askForFirstView } from './channels/first-view.ts';
import { registerChannels } from './channels/index.ts';
import { outsideSignIns } from './connections/outside-sign-ins.ts';
import { partFiles } from './foundation/atomic-write.ts';
import { openCrashLog, recordCrash, recordProcessGone } from './foundation/crash-log.ts';
import { tellWindow } from './foundation/event-hub.ts';
import { clearTornWrites } from './foundation/json-file.ts';
import { inTime } from './foundation/in-time.ts';
import { openLeftovers } from './foundation/leftovers.ts';
import { loaderRecord } from './foundation/loader-record.ts';
import { filesAside } from './foundation/known-replace.ts';
import { findPageSourcesIn } from './foundation/page-sources.ts';
import { processGroups } from './foundation/process-tree.ts';
import type { SecretStorage } from './foundation/secret-storage.ts';
import { serveFiles } from './foundation/serve-files.ts';
import { stopActionService, wakeNow } from './local-actions/action-service.ts';
import { jobFiles, setSignInUi } from './local-actions/ai-programs/needed-at-start.ts';
import { connectSheet } from './local-actions/approval-sheet.ts';
import { openJournal } from './local-actions/journal.ts';
import { openActivityLog, record, unwrittenRows } from './owner-files/activity-log.ts';
import { openWorkPlaces } from './owner-files/place-record.ts';
import { clearUnfinishedCopies, reconnectCopies } from './owner-files/private-copy.ts';
import { beforeStep, uncoveredBefore } from './owner-files/before-step.ts';
import { cutRestores } from './owner-files/owners-restore.ts';
import { openRestorePoints, restoresUnderway } from './owner-files/restore-points.ts';
import { cutOffPrograms, overwrittenSaves, unfinishedSteps } from './owner-files/step-watch.ts';
import { watchNames } from './owner-files/still-named.ts';
import { watchRefs } from './owner-files/lost-refs.ts';
import { fileLists, watchUnsaved } from './owner-files/unsaved-changes.ts';
import { brief } from './owner-files/work-brief.ts';
import { refusalWhileAway } from './owner-files/restorable.ts';
import { adopt, missingInCopy, pickedPaths, refusal } from './owner-files/work-places.ts';
import { connectPages } from './pages/surroundings.ts';
import { serveTeamCanvas } from './pages/live-team.ts';
import { closeViewers } from './pages/viewer-windows.ts';
import { openPolicy, publicView } from './permissions/policy-file.ts';
import { apiBase, defaultPlatform } from './platform/address.ts';
import { answersInTime, areUnderway, openRegister } from './platform/change-register.ts';
import { registerFile } from './platform/register-file.ts';
import { openPlatformClient } from './platform/request.ts';
import { askAboutRepetition } from './platform/changing.ts';
import { followedRuns } from './runs/followed-runs.ts';
import { openMessages } from './runs/messages.ts';
import { savePrivateFile } from './screen-bridges/artifacts.ts';
import { draftsService } from './session/composer-drafts.ts';
import { announceDeviceChanges } from './session/device-registration.ts';
import { localActionService } from './session/local-action-service.ts';
import { announcePolicyChanges } from './session/policy-news.ts';
import { addSessionService, startServices } from './session/session-services.ts';
import { cancelSignIn } from './session/sign-in-attempt.ts';
import { openBuildIdentity, readBuildInfo } from './settings/build-identity.ts';
import { openMainWords } from './settings/main-words.ts';
import { followHome } from './settings/moved-home.ts';
import { loadSessionSecret, openSessionSecret } from './settings/session-secret.ts';
import { openSettings } from './settings/settings-record.ts';
import { messageOf } from './shared/error-mark.ts';
import { ownOrigin } from './shared/own-origin.ts';
import { ownPartition, shell } from './shell/index.ts';
import { openReleaseNotes } from './updates/release-notes.ts';
import { encoderStagings } from './video/encoder/installation.ts';
import { videoJobs } from './video/job-folders.ts';
import { answerVideo } from './video/outputs.ts';
import { relayActionEvents } from './windows/action-news.ts';
import { approvalCorner } from './windows/approval-corner.ts';
import { approvalHost } from './windows/approval-host.ts';
import { onSheetEvent } from './windows/card-attention.ts';
import {
  endCaptures,
  endCapturesInTime,
  holdsCapture,
  isCapturing,
  pauseForSleep,
  prepareCaptures,
} from './windows/capture.ts';
import { chooseInOwnWindow, registerChooser } from './windows/chooser.ts';
import { registerLauncherKeys, launcherService } from './windows/launcher.ts';
import { followControlSessions } from './windows/control-banner.ts';
import {
  beginQuitting,
  createWindow,
  deliverWindowMessages,
  mainWindow,
  showMain,
  startAgainWithoutBrowser,
} from './windows/main-window.ts';
import { ownPageHeaders } from './windows/own-pages.ts';
import { askAgain } from './windows/repeat-question.ts';
import { announceRunNews } from './windows/run-notices.ts';
import { closeSignInCards, showSignInCard } from './windows/sign-in-cards.ts';
import { followTextSize, stepTextSize } from './windows/text-size.ts';
import { createTray } from './windows/tray.ts';
import { saveDraftsBeforeEnd } from './windows/unsaved-work.ts';
import { startUpdating } from './windows/updating.ts';
import { startApprovalsWatcher, stopApprovalsWatcher } from './windows/waiting-watcher.ts';
import { passShortcutOn } from './windows/window-keys.ts';

export { chooseInOwnWindow };
export { tellStartFailure } from './windows/start-failure.ts';
export { textMenuWords } from './windows/text-menu-words.ts';

/** How long quitting waits for a running restore. The window is hidden meanwhile. */
const LONGEST_RESTORE_MS = 5 * 60_000;

interface Launch {
  buildFolder: string;
  canvasPage?: string;
  pagesFolder?: string;
  /** The storage for secrets. It is ready before the browser that shows the app's window. */
  secrets: Promise<SecretStorage>;
  /** Whether the app starts without a window. False if a second launch has asked for the window. */
  startsHidden(): boolean;
  /** Tells the owner why the app can't start. Never fails. */
  sayWhyItEnds(cause: unknown): Promise<void>;
}

const loader = loaderRecord();
const version = loader?.running.version ?? checkoutVersion;

/** Starts the app while the browser, which `launch.ts` has started, is loading. False if the app can't start. */
export async function start({
  buildFolder,
  canvasPage,
  pagesFolder,
  secrets,
  startsHidden,
  sayWhyItEnds,
}: Launch): Promise<boolean> {
  const { app } = shell;
  keepCrashLog();
  defaultPlatform(); // throws if the platform's address isn't safe
  openProfile(buildFolder);
  openPlatformClient();
  registerChannels({ brief, adopt });
  registerChooser();
  connectFolders();
  addSessionServices();
  followDesktop();
  openSessionSecret(app.folder('profile'), await secrets, apiBase);
  openRegister(registerFile(app.folder('profile'), await secrets));
  openMessages(app.folder('profile'), await secrets);

  try {
    await app.ready();
  } catch (failure) {
    console.error(messageOf(failure));
    await sayWhyItEnds(failure);
    app.exit(1);
    return false;
  }
  app.on('will-quit', () => shell.desktop.shortcuts.unregisterAll());
  app.on('process-gone', ({ type }) => type === 'browser' && startAgainWithoutBrowser());
  const pages = pagesFolder ?? join(buildFolder, 'pages');
  prepareCaptures({ buildFolder, pagesFolder: pages });
  await appear(startsHidden(), pages, canvasPage);
  return true;
}

function keepCrashLog() {
  const { app } = shell;
  openCrashLog({
    profile: app.folder('profile'),
    home: app.folder('home'),
    sessionSecret: loadSessionSecret,
    build: () => ({ ...readBuildInfo(), version }),
  });
  process.on('uncaughtException', (failure) => recordCrash('main_exception', failure));
  process.on('unhandledRejection', (failure) => recordCrash('main_rejection', failure));
  app.on('process-gone', recordProcessGone);
}

function openProfile(buildFolder: string) {
  const { app } = shell;
  const profile = app.folder('profile');
  openSettings(profile);
  const hasMoved = followHome(profile, app.folder('home'));
  openPolicy(profile);
  openJournal(profile);
  openLeftovers(profile);
  openWorkPlaces(profile);
  void clearUnfinishedCopies();
  if (hasMoved) void reconnectCopies();
  void openActivityLog(profile);
  void openRestorePoints(profile);
  openMainWords(() => app.locale);
  const payload = loader && join(buildFolder, '..');
  openBuildIdentity({
    appFolder: payload ?? join(buildFolder, '..', '..'),
    appVersion: version,
    controlsComputer: () => shell.inputHelper() !== null,
    policy: publicView,
    shellVersion: () => app.version,
  });
  openReleaseNotes(join(payload ?? buildFolder, 'release-notes'));
}

/** Connects parts of the source code that may not import each other. */
function connectFolders() {
  deliverWindowMessages();
  announceDeviceChanges();
  announcePolicyChanges();
  announceRunNews();
  relayActionEvents();
  followControlSessions();
  connectPages({ mainWindow, followTextSize, savePrivateFile });
  connectSheet({ host: approvalHost, corner: approvalCorner, attention: onSheetEvent });
  askAboutRepetition(askAgain);
  setSignInUi({ show: showSignInCard });
}

/** Services that run while an owner is signed in, in the order in which they start and stop. */
function addSessionServices() {
  addSessionService({ start() {}, stop: endCaptures });
  addSessionService(draftsService);
  addSessionService({ start: followedRuns.open, stop: followedRuns.stopAll });
  addSessionService({ start: outsideSignIns.open, stop: outsideSignIns.clearAll });
  addSessionService(launcherService);
  addSessionService({ start: startApprovalsWatcher, stop: stopApprovalsWatcher });
  addSessionService({ start() {}, stop: closeViewers });
  addSessionService({ start() {}, stop: closeSignInCards });
  // added last, since this service takes long to stop: it waits until results are reported
  addSessionService(
    localActionService({
      pickedPaths,
      refusal: async (origin, request) => refusal(origin, request) || refusalWhileAway(request),
      missingInCopy,
      restorePoint: beforeStep,
      uncovered: uncoveredBefore,
      unsaved: watchUnsaved,
      lostRefs: watchRefs,
      cutOffPrograms,
      overwrittenSaves,
      stillNamed: watchNames,
      record,
    }),
  );
}

/** Reacts to what happens outside the pages: a second launch, shortcuts, sleep and quitting. */
function followDesktop() {
  const { app } = shell;
  app.on('second-launch', showMain);
  app.on('zoom-wish', stepTextSize);
  app.on('shortcut', passShortcutOn);
  app.on('late-keys', (presses) => tellWindow('window:late-keys', presses));
  app.on('suspend', pauseForSleep);
  app.on('end-signal', saveDraftsBeforeEnd);
  let hasWaited = false;
  app.on('before-quit', (event) => {
    const endings: Promise<unknown>[] = [];
    // captures of other web applications are ended first: until a capture has ended, this process must block requests
    // that would change something in the captured application
    if (holdsCapture()) endings.push(endCapturesInTime());
    // waits until the platform has answered all changes; the window is only hidden, since its page may send more
    if (areUnderway() && !hasWaited) endings.push(answersInTime());
    const restores = hasWaited ? undefined : restoresUnderway();
    if (restores) endings.push(inTime(LONGEST_RESTORE_MS, restores));
    if (endings.length) {
      hasWaited = true;
      event.cancel();
      mainWindow()?.hide();
      void Promise.allSettled(endings).finally(() => app.quit());
    }
    beginQuitting();
    cancelSignIn();
    void stopActionService();
    followedRuns.stopAll();
    outsideSignIns.clearAll();
  });
  for (const awake of ['resume', 'unlock'] as const) {
    // the connections are renewed first, since old ones don't survive the sleep
    app.on(awake, openPlatformClient);
    app.on(awake, wakeNow);
    app.on(awake, followedRuns.resumeAll);
  }
}

/** Opens the window. Messages of pages are read only after the steps in this function, so no page calls too early. */
async function appear(
  hidden: boolean,
  pagesFolder: string,
  canvasPage = join(pagesFolder, 'live-team', 'agents-live.html'),
) {
  const pages = shell.partition(ownPartition);
  const ownFiles = serveFiles(pagesFolder, ownPageHeaders());
  takeSteps([
    ['pages', () => pages.serve(ownOrigin, (request) => answerVideo(request) ?? ownFiles(request))],
    ['page sources', () => findPageSourcesIn(pagesFolder)],
    ['team canvas', () => serveTeamCanvas(canvasPage)],
    [
      'permissions',
      () =>
        pages.grant(ownOrigin, [
          'media',
          'clipboard-read',
          'clipboard-write',
          'notifications',
          'position',
          'wake-lock',
        ]),
    ],
    ['updates', () => startUpdating(isCapturing)],
    ['main window', () => createWindow({ hidden })],
  ]);
  await endOfTurn(); // the browser gets the request for the window now, and creates it during the next steps
  void askForFirstView();
  takeSteps([
    ['tray', createTray],
    ['shortcut', registerLauncherKeys],
    ['session services', () => void (loadSessionSecret() && startServices())],
    ['leftovers', () => kindsOfLeftovers.forEach(({ clear }) => void clear())],
    ['torn writes', () => foldersOfRecords().forEach((folder) => void clearTornWrites(folder))],
  ]);
}

/** What an earlier start of the app may have left when it was killed. */
const kindsOfLeftovers = [
  processGroups,
  filesAside,
  partFiles,
  jobFiles,
  unwrittenRows,
  unfinishedSteps,
  fileLists,
  cutRestores,
  videoJobs,
  encoderStagings,
];

const foldersOfRecords = () => [shell.app.folder('profile'), ...(loader ? [loader.updates_root] : [])];

function takeSteps(steps: [name: string, run: () => void][]) {
  for (const [name, run] of steps) {
    try {
      run();
    } catch (failure) {
      console.error(`Starting, ${name}:`, failure); // the next steps still run
      recordCrash('main_exception', failure, { where: `starting, ${name}` });
    }
  }
}
