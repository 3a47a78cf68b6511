/** Registers this computer as a device of the signed-in account. */
import { hostname } from 'node:os';
import { deviceChanged } from '../foundation/event-hub.ts';
import { api, type CallOptions, type PlatformError } from '../platform/client.ts';
import { appVersion, handshake } from '../settings/build-identity.ts';
import { loadConfig, saveConfig } from '../settings/settings-record.ts';
import { segment } from '../shared/platform-path.ts';
import type { Account } from '../shared/records/basics.ts';
import { endAccount } from './account-end.ts';

/** The platform's record of this computer. */
interface Device {
  id: string;
}

interface DeviceAnswer {
  device?: Device;
  server_protocol_version?: number;
}

type Abortable = Pick<CallOptions, 'signal'>;

/** How long signing in and out wait for one answer of the platform. */
export const ANSWER_LIMIT = 30_000;

const systems: Partial<Record<string, string>> = { win32: 'Windows', darwin: 'macOS', linux: 'Linux' };

export function deviceName(): string {
  return `${hostname()} · ${systems[process.platform] ?? process.platform}`;
}

/** The registered device; null after a failure. The app then tries again later. */
export async function registerDevice({ signal }: Abortable = {}): Promise<Device | null> {
  const name = deviceName();
  const body = { name, platform: process.platform, ...handshake(appVersion()) };
  try {
    const limits = { signal, timeoutMs: ANSWER_LIMIT };
    const answer = await api<DeviceAnswer>('POST', '/api/desktop/devices/register', body, limits);
    signal?.throwIfAborted();
    if (!answer.device?.id) throw new Error('the answer names no device');
    saveConfig({
      device_id: answer.device.id,
      device_name: name,
      device_revoked: false,
      server_protocol_version: answer.server_protocol_version ?? 0,
    });
    return answer.device;
  } catch (failure) {
    const { status, message } = failure as PlatformError;
    if (status !== 503) console.error(`device register failed: ${message}`);
    return null;
  }
}

/** Sends the present facts about this computer. "gone": the platform doesn't know the device, or none is registered. */
export async function announceDevice({ signal }: Abortable = {}): Promise<Device | 'gone' | 'unanswered'> {
  const { device_id } = loadConfig();
  if (!device_id) return 'gone';
  try {
    const route = `/api/desktop/devices/${segment(device_id)}/heartbeat`;
    const limits = { signal, timeoutMs: ANSWER_LIMIT };
    const answer = await api<DeviceAnswer>('POST', route, handshake(appVersion()), limits);
    if (signal?.aborted || loadConfig().device_id !== device_id) return 'unanswered';
    saveConfig({ server_protocol_version: answer.server_protocol_version ?? 0, device_revoked: false });
    return answer.device ?? 'gone';
  } catch (failure) {
    return (failure as PlatformError).refusal === 404 ? 'gone' : 'unanswered';
  }
}

/** Announces the device again when the owner changes the permissions, or what agents may control on this computer. */
export function announceDeviceChanges() {
  deviceChanged.listen(() => void announceDevice());
}

/**
 * Removes everything of the previous platform's account, since that account's ids mean nothing on the present platform.
 */
export async function leaveLastPlatform() {
  saveConfig({ owner_id: '' });
  await endAccount();
}

/** Registers the device after a sign-in: the same owner keeps the device, another owner gets a new one. */
export async function settleDevice(user: Account, { signal }: Abortable = {}) {
  const ownerId = String(user.id ?? '');
  if (!ownerId) throw new Error('the signed-in account could not be verified');
  signal?.throwIfAborted();
  const { owner_id } = loadConfig();
  if (owner_id && owner_id !== ownerId) {
    await endAccount(); // the previous owner's session had expired, without a sign-out
    signal?.throwIfAborted();
    saveConfig({ owner_id: ownerId });
  } else {
    saveConfig({ owner_id: ownerId });
    const announced = await announceDevice({ signal });
    signal?.throwIfAborted();
    if (announced !== 'gone') return;
  }
  await registerDevice({ signal });
}
