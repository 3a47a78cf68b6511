// Connects the updater with the desktop: reports its state to the window, shows a notice, and restarts the app.
import { tellWindow } from '../foundation/event-hub.ts';
import { apiBase } from '../platform/address.ts';
import { tm } from '../settings/main-words.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { AnswerOf } from '../shared/channels.ts';
import type { UpdateStatus } from '../shared/records/update.ts';
import { shell } from '../shell/index.ts';
import { run as runFullInstaller } from '../updates/full-installer.ts';
import { check } from '../updates/update-check.ts';
import { canStart, NO_SPACE } from '../updates/update-space.ts';
import { activeLoader, setInstall, storedState, updateStatus } from '../updates/update-status.ts';
import { init, type UpdaterOptions } from '../updates/updater.ts';
import { beginQuitting, windowHidden } from './main-window.ts';
import { notify } from './notices.ts';
import { mayEnd } from './unsaved-work.ts';

const switchingActive = { ok: false, reason: 'switching_active' } as const;

let isCapturing = () => false;
let updateAnnounced = '';
let updatingNow: Promise<AnswerOf<'update:now'>> | undefined;

/** Starts the updater. `capturing` tells whether a capture is running, which a restart would interrupt. */
export function startUpdating(capturing: () => boolean, options?: Partial<UpdaterOptions>) {
  const { device_id, connected_at } = loadConfig();
  isCapturing = capturing;
  init({ send: onUpdateChanged, existingProfile: Boolean(device_id || connected_at), ...options });
}

function onUpdateChanged(status: UpdateStatus) {
  tellWindow('update:changed', status);
  const version = status.phase === 'ready' && status.update?.version;
  if (!version || version === updateAnnounced) return;
  updateAnnounced = version;
  if (windowHidden())
    notify('Zevovozo', tm('updates_ready', { version }), () => tellWindow('open-updates', {}));
}

export function applyUpdate(): AnswerOf<'update:apply'> {
  if (isCapturing()) return switchingActive;
  return updateStatus().phase === 'ready' ? relaunchIntoUpdate() : { ok: false, reason: 'nothing_staged' };
}

/** Installs a newer version by an update or the full installer. A second call joins the first. */
export function updateNow() {
  return (updatingNow ??= takeOpenWay().finally(() => (updatingNow = undefined)));
}

async function takeOpenWay(): Promise<AnswerOf<'update:now'>> {
  if (isCapturing()) return switchingActive;
  let status = updateStatus();
  if (status.install) setInstall(null); // removes the failure of the last attempt
  if (status.phase !== 'ready' && status.phase !== 'full_install') {
    status = await check({ manual: true });
    const hindrance = status.phase === 'ready' && (await begunMeanwhile());
    if (hindrance) return hindrance;
  }
  if (status.phase === 'ready') return relaunchIntoUpdate();

  const { update, installer, error, running_version: running } = status;
  const offer = update?.download_url ? update : installer;
  if (!offer?.download_url) return { ok: false, reason: 'no_installer', detail: error };
  let hindrance = undefined as Awaited<ReturnType<typeof begunMeanwhile>>;
  const outcome = await runFullInstaller(offer, {
    apiBase: apiBase(),
    running,
    report: setInstall,
    mayEnd: async () => !(hindrance = await begunMeanwhile()),
  });
  if (hindrance) {
    setInstall(null);
    return hindrance;
  }
  if (!outcome.ok) return { ok: false, reason: 'install_failed', detail: error || outcome.error };
  if (outcome.dry_run) return { ok: true, dry_run: true };
  quitIn(300);
  return { ok: true, installing: true };
}

/** What keeps the app from ending after a download: a capture or other work that the owner has begun meanwhile. */
async function begunMeanwhile() {
  if (isCapturing()) return switchingActive;
  // the dialog of a required update covers the window, so nothing was begun, and no question could be answered
  if (updateStatus().required || (await mayEnd())) return undefined;
  return { ok: false, reason: 'stays' } as const;
}

/** Restarts the app with its window visible, unless the disk has too little room for the new version. */
function relaunchIntoUpdate() {
  const [loader, version] = [activeLoader(), storedState().current?.version];
  if (loader && version && !canStart(loader.updates_root, version))
    return { ok: false, reason: 'no_room', detail: NO_SPACE } as const;
  shell.app.relaunch(process.argv.slice(2).filter((word) => word !== '--hidden'));
  quitIn(50);
  return { ok: true } as const;
}

/** Quits after a moment, so that the page gets its answer first. */
function quitIn(ms: number) {
  beginQuitting();
  setTimeout(() => shell.app.quit(), ms);
}
