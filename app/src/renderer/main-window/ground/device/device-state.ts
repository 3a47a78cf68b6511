// This build of the app, and this computer as a device of the account. If the platform has revoked the device, only the
// owner can authorize it again.
import type { BuildView } from '../../../../shared/records/basics.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { readAppInfo } from '../../../shared/app-info.ts';
import { el } from '../../../shared/element.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { localize } from '../../../words/bound-texts.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { joined } from '../../../words/figures.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { t } from '../../../words/lookup.ts';
import { hideNotice, showNotice } from '../layout/index.ts';
import { whenSignedIn } from '../sign-in/index.ts';

const changed = listeners();
let known = { id: '', name: '', revoked: false };
let build: BuildView | undefined;

/** This computer as a device of the account. The id is empty until the device was read. */
export const device = (): Readonly<typeof known> => known;

/** Adds a listener, called when the device or the build was read or has changed. Returns a function to remove it. */
export const onDeviceChanged = changed.add;

export function startDeviceState() {
  const lookAgain = () =>
    refreshAppInfo().catch((failure) => console.error('The device was not read', failure));
  qv2.onDeviceRevoked(() => take({ ...known, revoked: true }));
  whenSignedIn(lookAgain, { afterMainView: false });
  window.addEventListener('focus', () => build && lookAgain());
}

/** Reads device and build from the main process. If that fails, they stay as they were. */
export async function refreshAppInfo(): Promise<void> {
  const info = await readAppInfo();
  build = info;
  take({ id: info.device_id, name: info.device_name, revoked: info.device_revoked });
}

/** Authorizes this computer again. If the platform refuses, throws an error with a sentence for the owner. */
export async function reauthorizeDevice(): Promise<void> {
  const answer = await qv2.reauthorizeDevice();
  if (!answer.ok) throw new Error(t('device_reauthorize_failed'));
  take({ ...known, id: answer.device.id, revoked: false });
}

/** The device's name, and a remark if the platform has revoked the device. */
function deviceText(): string {
  if (!known.id) return '—';
  const name = known.name ? inOwnDirection(known.name) : t('device_label');
  return known.revoked ? `${name} · ${t('device_revoked_title')}` : name;
}

/** The app's version, build and protocol for the settings; empty until they were read. */
export function versionText(): string {
  if (!build) return '';
  const { version, build_sha, protocol_version } = build;
  return joined(`v${version}`, build_sha.slice(0, 8), `p${protocol_version}`);
}

/** A line with the device's name, kept up to date as long as the page lives: only for a view that is built once. */
export function deviceLine(): HTMLElement {
  const line = el('span');
  const paint = () => {
    localize(line, deviceText);
    if (known.id) line.dataset.tip = known.id; // needed only for support
  };
  paint();
  onDeviceChanged(paint);
  return line;
}

/** The button that authorizes this computer again. A success shows on the button, a failure in `status`. */
export function reauthorizeButton(status: HTMLElement): HTMLButtonElement {
  const made = busyButton('primary', () => t('device_reauthorize'), attempt);
  async function attempt() {
    status.replaceChildren();
    try {
      await reauthorizeDevice();
      made.disabled = true;
      localize(made, () => t('device_reauthorized'));
    } catch (failure) {
      sayFailed(status, failure, () => friendlyError(failure));
    }
  }
  return made;
}

/**
 * Stores what was read about the device. The notice that the device was revoked is redrawn only if that has changed,
 * since it may show why authorizing the device again has failed.
 */
function take(next: typeof known) {
  const turned = next.revoked !== known.revoked;
  known = next;
  if (turned) paintNotice();
  changed.tell();
}

function paintNotice() {
  if (!known.revoked) return hideNotice('device');
  showNotice('device', {
    title: () => t('device_revoked_title'),
    body: () => t('device_revoked_body'),
    tone: 'info',
    compact: true,
    actionLabel: () => t('device_reauthorize'),
    action: reauthorizeDevice,
  });
}
