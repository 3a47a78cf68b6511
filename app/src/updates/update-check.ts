/**
 * Checks for updates, downloads them and stores them for the next start. The order matters: check the signature,
 * download the archive, check its size and hash, write the state file. At the next start the loader, which starts the
 * app (`loader/loader.ts`), decides whether the version runs.
 */
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import { textOrJson } from '../foundation/outside-values.ts';
import { recordCrash } from '../foundation/crash-log.ts';
import { badVersions, versionFolder } from '../loader/staged-state.ts';
import { checkPayload, verifyManifest, type UpdateKey } from '../loader/update-verify.ts';
import { appVersion } from '../settings/build-identity.ts';
import { currentLang } from '../settings/main-words.ts';
import { cut } from '../shared/cut.ts';
import { messageOf } from '../shared/error-mark.ts';
import type { UpdateStatus } from '../shared/records/update.ts';
import { stagedNotes } from './release-notes.ts';
import {
  askForRelease,
  download,
  PAYLOAD_ROUTE,
  type OfferedUpdate,
  type RequestLimits,
} from './release-service.ts';
import { checkSpaceFor } from './update-space.ts';
import {
  activeLoader,
  isAboveRunning,
  set,
  setProgress,
  store,
  storedState,
  updateStatus,
  updateView,
  type Loader,
} from './update-status.ts';

const FIRST_CHECK_AFTER_MS = 5000;
const CHECK_EVERY_MS = 4 * 3600_000;

export interface CheckOptions {
  /** The keys that check an update's signature. If they are missing, the running version's own keys are used. */
  keys?: UpdateKey[];
  requestTimeoutMs?: number;
  /** Whether to check for updates automatically; true by default. */
  schedule?: boolean;
}

interface Check extends RequestLimits {
  loader: Loader;
  manual: boolean;
  /** The time of the platform's answer, ISO 8601. */
  stamp: string;
}

let options: CheckOptions = {};
let timers: NodeJS.Timeout[] = [];
let running: { abort: AbortController; outcome: Promise<UpdateStatus> } | undefined;

export function startChecks(given: CheckOptions) {
  stop();
  options = given;
  if (given.schedule === false || !activeLoader()) return;
  const byItself = () => void check();
  timers = [
    setTimeout(byItself, FIRST_CHECK_AFTER_MS).unref(),
    setInterval(byItself, CHECK_EVERY_MS).unref(),
  ];
}

function stop() {
  timers.splice(0).forEach(clearTimeout);
  running?.abort.abort();
}

/** Checks for updates, or joins a running check. Never fails. `manual` downloads even if automatic updates are off. */
export function check({ manual = false } = {}): Promise<UpdateStatus> {
  const loader = activeLoader();
  if (!loader) return Promise.resolve(updateStatus());
  if (running) return running.outcome;
  const abort = new AbortController();
  const timeoutMs = options.requestTimeoutMs ?? 30_000;
  const outcome = runCheck({ loader, manual, signal: abort.signal, timeoutMs })
    .then(updateStatus)
    .finally(() => {
      running = undefined;
      abort.abort(); // closes the connection of an answer that wasn't read
    });
  running = { abort, outcome };
  return outcome;
}

async function runCheck(asked: Omit<Check, 'stamp'>) {
  const staged = updateView().phase === 'ready' ? updateView() : null;
  if (!staged) set({ phase: 'checking', error: '' });
  let offered: OfferedUpdate | null = null;
  try {
    const question = {
      current: appVersion(),
      loader: String(asked.loader.loader_version),
      channel: textOrJson(storedState().channel) || 'stable',
      lang: currentLang(),
    };
    const { policy, latest, update } = await askForRelease(question, asked);
    const answered = { ...asked, stamp: new Date().toISOString() };
    store({ last_check_at: answered.stamp, required_min: policy.required ? policy.min_supported : '' });
    // tells the window at once whether the update is required: if it is downloaded already, nothing more is sent to the
    // window
    if (!isDeepStrictEqual({ ...updateView(), ...policy }, updateView())) set(policy);
    offered = update;
    if (update) await take(update, answered);
    else if (!staged) settleWithoutUpdate(latest, answered);
  } catch (failure) {
    // recorded, since the window only shows a short message
    if (offered) recordCrash('main_exception', failure, { where: 'updating' });
    if (staged) {
      const { phase, latest, update, progress, last_check_at } = staged;
      return set({ phase, latest, update, progress, last_check_at });
    }
    // the offered version stays in the window, since its full installer may still work
    set({
      phase: 'error',
      error: cut(messageOf(failure), 200),
      update: offered?.shown ?? updateView().update,
    });
  }
}

function settleWithoutUpdate(latest: string, { stamp, manual }: Check) {
  const failed = storedState().last_failure?.version;
  const update = isAboveRunning(failed) ? { version: failed } : null;
  set({ phase: update ? 'blocked' : 'idle', update, latest, last_check_at: stamp, checked_manually: manual });
}

async function take(offered: OfferedUpdate, check: Check) {
  const { loader, manual, stamp: last_check_at } = check;
  const { shown } = offered;
  if (offered.needsFullInstall)
    return set({ phase: 'full_install', latest: shown.version, last_check_at, update: shown });

  const manifest = verifyManifest(offered.manifest, offered.signature, options.keys);
  const { version } = manifest;
  const found = { latest: version, last_check_at };
  if (!isAboveRunning(version)) return set({ ...found, phase: 'idle', update: null });
  if (manifest.min_loader > loader.loader_version)
    throw new Error('this update needs a newer app: download the full version');

  const state = storedState();
  const update = { ...shown, version };
  const isBad = badVersions(state).includes(version);
  // a version that failed before is tried again only if the owner asks and the running one is no longer supported
  if (isBad && !(manual && updateView().required)) return set({ ...found, phase: 'blocked', update });
  if (state.current?.version === version && updateView().phase === 'ready') return;
  if (state.auto === false && !manual && !updateView().required)
    return set({ ...found, phase: 'available', update });
  if (!PAYLOAD_ROUTE.test(offered.payloadPath))
    throw new Error('the server named an unexpected download path');

  checkSpaceFor(manifest.size, loader.updates_root);
  set({ ...found, phase: 'downloading', progress: 0 });
  const bytes = await download(offered.payloadPath, manifest.size, check, (progress) =>
    setProgress({ progress }),
  );
  check.signal.throwIfAborted();
  checkPayload(manifest, bytes);
  // no `await` from here to `store`, or `confirmBoot` could delete the new folder before the state file names it
  stage(versionFolder(loader.updates_root, version), bytes, offered);
  const bad = badVersions(state).filter((other) => other !== version);
  store({ current: { version, staged_at: last_check_at }, pending_boot: null, ...(isBad && { bad }) });
  set({ phase: 'ready', progress: 1, update: { ...update, ...stagedNotes(loader.updates_root, version) } });
}

function stage(folder: ReturnType<typeof versionFolder>, bytes: Buffer, offered: OfferedUpdate) {
  const partial = `${folder.archive}.part`;
  const durably = { flush: true }; // without `flush` a power cut could leave damaged files
  rmSync(folder.dir, { recursive: true, force: true });
  mkdirSync(folder.dir, { recursive: true, mode: 0o700 });
  writeFileSync(partial, bytes, durably);
  writeFileSync(folder.manifest, offered.manifest, durably);
  writeFileSync(folder.signature, offered.signature, durably);
  renameSync(partial, folder.archive);
}
