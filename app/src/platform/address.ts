/** Which platform we talk to. It gets the owner's session, so every address that is saved or used is checked here. */
import { loadConfig } from '../settings/settings-record.ts';
import { BUILT_IN_PLATFORM } from '../shared/platform-site.ts';

const BUILT_IN_APP_DOMAIN = 'apps.zevovozo.example';
const BUILT_IN_AVATAR_SCRIPT = 'https://packages.example/tavus-embed@0.19.2/embed.js';
const BUILT_IN_AVATAR_CONSOLE = 'https://tavus.example';
const BUILT_IN_CHECKOUT_HOST = 'checkout.stripe.example';
const PLATFORM_ARGUMENT = '--platform=';

/** The platform of this launch when the owner's settings name none. */
export function defaultPlatform(): string {
  return platformAddress(namedPlatform() || BUILT_IN_PLATFORM);
}

/** Under which the owner's published apps have their subdomains. */
export const appDomain = () => process.env.QV_DESKTOP_APP_DOMAIN || BUILT_IN_APP_DOMAIN;

/** The player that an owner's website loads for an avatar; the app itself never does. */
export const avatarScript = () => process.env.QV_DESKTOP_AVATAR_SCRIPT || BUILT_IN_AVATAR_SCRIPT;

/** Where the owner sees their own account at the avatars' provider. */
export const avatarConsole = () => process.env.QV_DESKTOP_AVATAR_CONSOLE || BUILT_IN_AVATAR_CONSOLE;

/** The only host on which an owner pays for a domain. */
export const checkoutHost = () => process.env.QV_DESKTOP_CHECKOUT_HOST || BUILT_IN_CHECKOUT_HOST;

/** What a launch without this one's environment needs to find the same platform. */
export function platformArguments(): string[] {
  return namedPlatform() ? [PLATFORM_ARGUMENT + defaultPlatform()] : [];
}

function namedPlatform(): string | undefined {
  const argument = process.argv.find((word) => word.startsWith(PLATFORM_ARGUMENT));
  return argument?.slice(PLATFORM_ARGUMENT.length) || process.env.QV_DESKTOP_PLATFORM;
}

/** The address without a "/" at the end of its path. Throws for anything but https, or http on this computer. */
export function platformAddress(text: string): string {
  const { protocol, hostname, origin, pathname, search, hash } = new URL(text);
  if (protocol !== 'https:' && !(protocol === 'http:' && isThisComputer(hostname))) {
    throw new Error(`not a safe platform address: ${text}`);
  }
  return origin + pathname.replace(/\/$/, '') + search + hash;
}

/** Read from the settings on every call: a new sign-in's platform applies to the next one. */
export function apiBase(): string {
  const { api_base: saved, api_base_from } = loadConfig();
  if (api_base_from && namedPlatform() && api_base_from !== defaultPlatform()) return defaultPlatform();
  try {
    if (saved) return platformAddress(saved);
  } catch {
    // Edited by hand; the session isn't sent there.
  }
  return defaultPlatform();
}

function isThisComputer(hostname: string): boolean {
  return /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/.test(hostname);
}
