/**
 * The state of updates. Each change is sent to the window. Updates are off unless the loader of an installation
 * (`loader/loader.ts`) has started the app.
 */
import type { LoaderRecord } from '../foundation/loader-record.ts';
import { readState, writeState, type StagedUpdateState } from '../loader/staged-state.ts';
import { compareVersions, isVersion } from '../loader/update-verify.ts';
import { appVersion } from '../settings/build-identity.ts';
import { cut } from '../shared/cut.ts';
import type { InstallProgress, UpdateStatus } from '../shared/records/update.ts';

const PROGRESS_EVERY_MS = 100;

export type Loader = Pick<LoaderRecord, 'loader_version' | 'updates_root' | 'running' | 'skipped'>;

const unsupported = {
  phase: 'unsupported',
  latest: '',
  update: null,
  error: '',
  progress: 0,
  last_check_at: '',
  required: false,
  min_supported: '',
  installer: null,
  install: null,
} as const;

export type UpdateView = Pick<UpdateStatus, keyof typeof unsupported | 'checked_manually'>;

let view: UpdateView = unsupported;
let loader: Loader | null = null;
let send: (status: UpdateStatus) => void = () => {};
let toldAt = -Infinity;
let heldBack: NodeJS.Timeout | undefined;

/** Sets the first state without sending it to the window. `restore` is called once `storedState` can be used. */
export function openStatus(record: Loader | null, sender: typeof send, restore: () => Partial<UpdateView>) {
  loader = record && record.loader_version >= 1 ? record : null;
  send = sender;
  view = loader ? { ...unsupported, phase: 'idle', ...restore() } : unsupported;
}

/** The facts from `loader.ts`, which has started the app; null if updates aren't supported. */
export const activeLoader = () => loader;
export const updateView = (): Readonly<UpdateView> => view;

export const storedState = (): StagedUpdateState => (loader ? readState(loader.updates_root) : {});

export function store(patch: StagedUpdateState) {
  if (loader) writeState(loader.updates_root, patch);
}

export const isAboveRunning = (version: unknown): version is string =>
  isVersion(version) && isVersion(appVersion()) && compareVersions(version, appVersion()) > 0;

export function updateStatus(): UpdateStatus {
  const { auto, last_failure = null } = storedState();
  return {
    ...view,
    supported: loader !== null,
    running_version: appVersion(),
    running_source: loader?.running.source ?? 'checkout',
    loader_version: loader?.loader_version ?? 0,
    auto: auto !== false,
    skipped: loader?.skipped ?? '',
    last_failure,
  };
}

export function set(patch: Partial<UpdateView>) {
  view = { ...view, ...patch };
  tell();
}

/** Updates the progress within a phase. The window gets it at most ten times a second. */
export function setProgress(patch: Partial<UpdateView>) {
  view = { ...view, ...patch };
  const wait = toldAt + PROGRESS_EVERY_MS - performance.now();
  if (wait <= 0) tell();
  else heldBack ??= setTimeout(tell, wait).unref();
}

function tell() {
  clearTimeout(heldBack);
  heldBack = undefined;
  toldAt = performance.now();
  send(updateStatus());
}

export function setAuto(enabled: unknown): UpdateStatus {
  store({ auto: Boolean(enabled) });
  return updateStatus();
}

export function setInstall(step: InstallProgress | null) {
  const install = step && { ...step, error: cut(step.error, 200) };
  (step?.phase === view.install?.phase ? setProgress : set)({ install });
}
