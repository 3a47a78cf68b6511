/** The settings record: plain values that many rooms read and a few write. It never holds a secret of ours. */
import { join } from 'node:path';
import { changeJson, readJson } from '../foundation/json-file.ts';
import { asFields } from '../foundation/outside-values.ts';

/** A missing key means "not set"; every reader has its own default. */
export interface Settings {
  /** Address of the platform; the built-in one when missing or empty. */
  api_base?: string;
  /** The platform that named `api_base`. A launch for another one doesn't use it. */
  api_base_from?: string;
  /** The platform that made the stored session, and knows the owner and the device below. */
  session_platform?: string;
  /** Address of the realtime voice service; its public one when missing or empty. */
  realtime_origin?: string;
  /** A further domain of the platform's own site, beside the platform's. */
  second_site_domain?: string;
  /** The e-mail addresses of owners who share the platform-wide brain instead of having their own. */
  shared_brain_identities?: string[];
  /** When the owner last signed in, ISO 8601. */
  connected_at?: string;
  /** The signed-in account's user id. */
  owner_id?: string;
  device_id?: string;
  device_name?: string;
  /** The platform no longer knows this device. */
  device_revoked?: boolean;
  server_protocol_version?: number;
  /** The open business's id by platform address, ":" and owner id. */
  business_selections?: Record<string, string>;
  /** Follows the system when missing. */
  ui_language?: string;
  /** The owner's choice by capability switch; only a boolean counts. */
  features?: Record<string, unknown>;
  /** Computer control may read the front window's controls, unless false. */
  ui_automation?: boolean;
  /** A card that waits while the window isn't in front is notified, unless false. */
  approval_notifications?: boolean;
  local_agents_custom?: { id: string; name: string; command: string; good_at: string }[];
  local_agents_off?: boolean;
  /** Written by the owner by hand. */
  local_mcp_custom?: {
    name: string;
    command: string;
    args?: string[];
    env?: Record<string, string>;
    disabled?: boolean;
  }[];
  /** Text size of every window, -3 to 5. */
  zoomLevel?: number;
}

let file = '';

export function openSettings(profileFolder: string) {
  file = join(profileFolder, 'config.json');
}

/** "Pop-ups" of the settings: whatever would show one asks here first. */
export const popUpsWanted = () => loadConfig().approval_notifications !== false;

/** Read anew on every call, so a change is seen by the next reader. */
export function loadConfig(): Settings {
  return asFields(readJson(file));
}

/** Sets the keys of `patch` whole and answers the new record. A key with the value undefined is removed. */
export function saveConfig(patch: Settings): Settings {
  return changeJson(file, (current) => {
    const merged = Object.entries({ ...asFields(current), ...patch });
    return Object.fromEntries(merged.filter(([, value]) => value !== undefined)) as Settings;
  });
}

/** The platform's row for this computer belongs to one owner: it ends with the account, or when the platform revokes it. */
export function forgetDevice() {
  saveConfig({ device_id: '', device_revoked: false });
}

/** What a page may see: without the servers added by hand, whose `env` is where people keep keys. */
export function configForPages(): Omit<Settings, 'local_mcp_custom'> {
  const { local_mcp_custom: _, ...config } = loadConfig();
  return config;
}
