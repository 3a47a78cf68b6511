// Windows paths that lead to another computer. Even to check whether such a file exists, Windows signs in at that
// computer. So only the path's spelling is checked until the owner has opened its folder to agents.
import { hostname, networkInterfaces } from 'node:os';

export const NO_USUAL_PATH =
  'this path names a device or a share of this computer. Give the usual path of the file.';

interface Computer {
  names: readonly string[];
  systemFolder: string;
}

let openedPlaces = (): readonly string[] => [];

/**
 * Sets the function that lists the folders that the owner has opened to agents. On other computers, links are followed
 * only in these.
 */
export function openNetworkPlaces(places: typeof openedPlaces) {
  openedPlaces = places;
}

/**
 * Whether `path` lies on another computer, in a folder that the owner hasn't opened to agents. Always false outside
 * Windows.
 */
export function isUnseenPlace(path: string): boolean {
  if (process.platform !== 'win32' || !serverOf(path)) return false;
  return !openedPlaces().some((place) => serverOf(place) && isBelow(path, place));
}

/** The other computer that a path leads to; empty for a place on this one. */
export function serverOf(path: string): string {
  return /^[\\/]{2}([^\\/?.][^\\/]*)/.exec(path)?.[1] ?? '';
}

/** The usual spelling of a path on Windows, with which permission rules are compared; elsewhere the path itself. */
export const usualPath = (path: string) =>
  process.platform === 'win32' ? usualWindowsPath(path, thisComputer) : path;

/** Like `usualPath`, for a path in a permission rule: a path without a usual spelling stays as it is. */
export function spelledUsually(path: string): string {
  try {
    return usualPath(path);
  } catch {
    return path;
  }
}

/** Turns "\\?\…" or a share of this computer ("\\localhost\C$") into "C:\…". Fails if there is no usual path. */
export function usualWindowsPath(path: string, computer: () => Computer): string {
  // "a.txt::$DATA" is another name of a.txt
  const slashed = path.replaceAll('/', '\\').replace(/::\$DATA$/i, '');
  const device = /^\\(?:\\[?.]|\?\?)\\(.*)$/s.exec(slashed)?.[1];
  if (device !== undefined) {
    if (/^[a-z]:(\\|$)/i.test(device)) return device;
    const share = /^UNC\\+([^\\?.].*)$/is.exec(device)?.[1];
    if (share === undefined) throw new Error(NO_USUAL_PATH);
    return usualWindowsPath(`\\\\${share}`, computer);
  }

  const [, host = '', share = '', rest = ''] = /^\\\\+([^\\]+)\\*([^\\]*)(.*)$/s.exec(slashed) ?? [];
  if (!host || !isOwnName(host, computer())) return host ? `\\\\${host}\\${share}${rest}` : slashed;
  const drive = /^([a-z])\$$/i.exec(share)?.[1];
  if (drive) return `${drive}:${rest || '\\'}`;
  if (/^admin\$$/i.test(share)) return computer().systemFolder + rest;
  throw new Error(NO_USUAL_PATH);
}

function isOwnName(host: string, { names }: Computer): boolean {
  const [name = ''] = host.toLowerCase().split('@');
  const literal = /^(.*)\.ipv6-literal\.net\.?$/.exec(name)?.[1]?.replaceAll('-', ':').replace(/s.*$/, '');
  const written = literal ? `[${literal}]` : name;
  // read as a browser does, for which "127.1" and "0x7f000001" are "127.0.0.1"
  const read = URL.canParse(`http://${written}`) ? new URL(`http://${written}`).hostname : written;
  const plain = read.replace(/^\[|\]$|\.$/g, '');
  if (plain === 'localhost' || plain.endsWith('.localhost') || /^(127\.|0\.0\.0\.0$|::1?$)/.test(plain))
    return true;
  return names.some((own) => own && (plain === own || plain.startsWith(`${own}.`)));
}

function thisComputer(): Computer {
  const addresses = Object.values(networkInterfaces()).flatMap(
    (all) => all?.map(({ address }) => address) ?? [],
  );
  return {
    names: [hostname(), ...addresses].map((name) => name.toLowerCase().replace(/%.*$/, '')),
    systemFolder: process.env['SystemRoot'] || 'C:\\Windows',
  };
}

function isBelow(path: string, place: string): boolean {
  const [form, placeForm] = [path, place].map((one) =>
    one.replaceAll('/', '\\').replace(/\\+$/, '').toLowerCase(),
  );
  return form === placeForm || Boolean(form?.startsWith(`${placeForm}\\`));
}
