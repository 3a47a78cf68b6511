/** The settings file. The app stores no secrets in it, but the owner may have written keys for MCP servers into it. */
import { join } from 'node:path';
import { changeJson, readJson } from '../foundation/json-file.ts';
import { asFields } from '../foundation/outside-values.ts';

/** A missing key means "not set". Code that reads a key has its own default for it. */
export interface Settings {
  /** Address of the platform. If it is missing or empty, the built-in address is used. */
  api_base?: string;
  /** The platform that sent `api_base`. When the app starts for another platform, `api_base` is ignored. */
  api_base_from?: string;
  /** The platform to which the stored session, `owner_id` and `device_id` belong. */
  session_platform?: string;
  /** Address of the realtime voice service. If it is missing or empty, the service's public address is used. */
  realtime_origin?: string;
  /** A second domain of the platform's own site. Pages there count as results of agents' work. */
  second_site_domain?: string;
  /** The e-mail addresses of owners who share one Business Brain instead of each having their own. */
  shared_brain_identities?: string[];
  /** When the owner last signed in, ISO 8601. */
  connected_at?: string;
  /** The signed-in account's user id. */
  owner_id?: string;
  device_id?: string;
  device_name?: string;
  /** Whether the platform no longer knows this device. */
  device_revoked?: boolean;
  server_protocol_version?: number;
  /** The ids of the open businesses. Each key is the platform's address, ":" and the owner's id. */
  business_selections?: Record<string, string>;
  /** The language that the owner has chosen. If it is missing, the system's language is used. */
  ui_language?: string;
  /**
   * Maps the names of agents' optional capabilities to whether the owner has switched them on. Values other than true
   * and false are ignored.
   */
  features?: Record<string, unknown>;
  /** Whether computer control may read the controls of the front window. Only false forbids it. */
  ui_automation?: boolean;
  /** Whether the owner wants desktop notifications, such as about a waiting approval. Only false switches them off. */
  approval_notifications?: boolean;
  local_agents_custom?: { id: string; name: string; command: string; good_at: string }[];
  local_agents_off?: boolean;
  /** MCP servers that the owner has written into this file by hand. */
  local_mcp_custom?: {
    name: string;
    command: string;
    args?: string[];
    env?: Record<string, string>;
    disabled?: boolean;
  }[];
  /** The home folder's path at the last start; see `moved-home.ts`. */
  home?: string;
  /** Text size of every window, -3 to 5. */
  zoomLevel?: number;
}

let file = '';

export function openSettings(profileFolder: string) {
  file = join(profileFolder, 'config.json');
}

/** Whether the owner wants desktop notifications: the setting "Pop-ups". Check it before showing one. */
export const popUpsWanted = () => loadConfig().approval_notifications !== false;

/** Reads the settings. The settings aren't cached, so a change counts at once. */
export function loadConfig(): Settings {
  return asFields(readJson(file));
}

/** Replaces the settings in `patch`, each as a whole, and returns the new record. `undefined` removes a setting. */
export function saveConfig(patch: Settings): Settings {
  return changeJson(file, (current) => {
    const merged = Object.entries({ ...asFields(current), ...patch });
    return Object.fromEntries(merged.filter(([, value]) => value !== undefined)) as Settings;
  });
}

/** The device's registration belongs to one owner, so it is forgotten at sign-out and when the platform revokes it. */
export function forgetDevice() {
  saveConfig({ device_id: '', device_revoked: false });
}

/** The settings for pages, without the MCP servers, whose `env` often contains keys. */
export function configForPages(): Omit<Settings, 'local_mcp_custom'> {
  const { local_mcp_custom: _, ...config } = loadConfig();
  return config;
}
