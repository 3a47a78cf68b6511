/** Finds the platform's address. The app sends the owner's session there, so only safe addresses are accepted. */
import { loadConfig } from '../settings/settings-record.ts';
import { BUILT_IN_PLATFORM } from '../shared/platform-site.ts';

const BUILT_IN_APP_DOMAIN = 'apps.zevovozo.example';
const BUILT_IN_AVATAR_SCRIPT = 'https://packages.example/tavus-embed@0.19.2/embed.js';
const BUILT_IN_AVATAR_CONSOLE = 'https://tavus.example';
const BUILT_IN_CHECKOUT_HOST = 'checkout.stripe.example';
const PLATFORM_ARGUMENT = '--platform=';

/** The platform that is used when the settings name none. */
export function defaultPlatform(): string {
  return platformAddress(namedPlatform() || BUILT_IN_PLATFORM);
}

/** The domain whose subdomains are the owner's published apps. */
export const appDomain = () => process.env.QV_DESKTOP_APP_DOMAIN || BUILT_IN_APP_DOMAIN;

/** The script that the owner's website loads to show an avatar. The app itself never loads it. */
export const avatarScript = () => process.env.QV_DESKTOP_AVATAR_SCRIPT || BUILT_IN_AVATAR_SCRIPT;

/** The owner's account page at the provider of the avatars. */
export const avatarConsole = () => process.env.QV_DESKTOP_AVATAR_CONSOLE || BUILT_IN_AVATAR_CONSOLE;

/** The host of the page on which the owner pays for a domain. */
export const checkoutHost = () => process.env.QV_DESKTOP_CHECKOUT_HOST || BUILT_IN_CHECKOUT_HOST;

/** Arguments by which a later start uses the same platform without this process's environment. */
export function platformArguments(): string[] {
  return namedPlatform() ? [PLATFORM_ARGUMENT + defaultPlatform()] : [];
}

function namedPlatform(): string | undefined {
  const argument = process.argv.find((word) => word.startsWith(PLATFORM_ARGUMENT));
  return argument?.slice(PLATFORM_ARGUMENT.length) || process.env.QV_DESKTOP_PLATFORM;
}

/** Checks an address and removes its last "/". Throws unless it is https, or http on this computer. */
export function platformAddress(text: string): string {
  const { protocol, hostname, origin, pathname, search, hash } = new URL(text);
  if (protocol !== 'https:' && !(protocol === 'http:' && isThisComputer(hostname))) {
    throw new Error(`not a safe platform address: ${text}`);
  }
  return origin + pathname.replace(/\/$/, '') + search + hash;
}

/** The platform's present address, which isn't cached, since a sign-in can change the platform. */
export function apiBase(): string {
  const { api_base: saved, api_base_from } = loadConfig();
  if (api_base_from && namedPlatform() && api_base_from !== defaultPlatform()) return defaultPlatform();
  try {
    if (saved) return platformAddress(saved);
  } catch {
    // the settings contain an unsafe address, so the default one is used
  }
  return defaultPlatform();
}

function isThisComputer(hostname: string): boolean {
  return /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/.test(hostname);
}
