// Places that agents can never use without asking: the app's own data, stored secrets, the system's folders.
import { homedir } from 'node:os';
import { join } from 'node:path';
import { loaderRecord } from '../foundation/loader-record.ts';
import { namesAcrossMounts } from '../foundation/mounts.ts';
import { comparedForm, comparedForms, formIsInside, realPath, writtenForm } from '../foundation/real-path.ts';
import type { Protection } from '../shared/records/permission.ts';

let profile = '';

export function protectProfile(profileFolder: string) {
  profile = profileFolder;
}

/** The real path of the profile folder. Empty before `protectProfile` is called. */
export function appDataFolder(): string {
  return profile && realPath(profile);
}

/** The protection of a path; "" if it has none. A link is protected if it leads into a protected place or is in one. */
export function protectionOf(path: string | undefined): Protection | '' {
  if (!path) return '';
  const real = comparedForms(path);
  const written = writtenForm(path);
  function holdsIt(place: string) {
    const placeForm = comparedForm(place);
    return formIsInside(written, writtenForm(place)) || real.some((form) => formIsInside(form, placeForm));
  }
  if (profile && holdsIt(profile)) return 'app_data';
  return sensitivePlaces().some(holdsIt) ? 'sensitive' : '';
}

/** Returns a fast check for many real paths below `folder`: whether one lies in a protected place inside the folder. */
export function protectedBelow(folder: string): (path: string) => boolean {
  const forms = formsBelow(folder);
  if (!forms.length) return () => false;
  return (path) => {
    const pathForm = writtenForm(path);
    return forms.some((form) => formIsInside(pathForm, form));
  };
}

export const holdsProtectedPlace = (folder: string) => formsBelow(realPath(folder)).length > 0;

function formsBelow(folder: string): string[] {
  const folderForm = writtenForm(folder);
  return [profile, ...sensitivePlaces()]
    .filter(Boolean)
    .flatMap((place) => [place, realPath(place)].flatMap(namesAcrossMounts).map(writtenForm))
    .filter((form) => form !== folderForm && formIsInside(form, folderForm));
}

function sensitivePlaces(): string[] {
  const home = homedir();
  const keys = below(home, '.ssh', '.aws', '.gnupg', '.kube', '.config/gcloud', '.docker');
  // an agent that could change the app's program could use the owner's sign-in
  const program = loaderRecord()?.installation;
  return [
    ...keys,
    ...(program ? [program] : []),
    ...(process.platform === 'win32' ? microsoftPlaces(home) : unixPlaces(home)),
  ];
}

function microsoftPlaces(home: string): string[] {
  const { APPDATA, LOCALAPPDATA, SystemRoot } = process.env;
  const roaming = APPDATA || join(home, 'AppData', 'Roaming');
  const local = LOCALAPPDATA || join(home, 'AppData', 'Local');
  return [
    ...below(roaming, 'Microsoft/Credentials', 'Microsoft/Protect', 'Mozilla/Firefox/Profiles'),
    ...below(local, 'Google/Chrome/User Data', 'Microsoft/Edge/User Data', 'BraveSoftware'),
    SystemRoot || 'C:\\Windows',
  ];
}

function unixPlaces(home: string): string[] {
  const { XDG_CONFIG_HOME, XDG_DATA_HOME } = process.env;
  const usualAndMoved = (usual: string, moved = '') =>
    [...new Set([join(home, usual), moved])].filter(Boolean);
  const macBrowsers = ['Google/Chrome', 'Chromium', 'Microsoft Edge', 'BraveSoftware', 'Firefox'];
  return [
    ...below('/', 'etc', 'System', 'usr', 'bin', 'sbin', 'proc'),
    ...below(home, 'Library/Keychains', '.mozilla', 'snap/firefox', 'snap/chromium'),
    ...usualAndMoved('.config', XDG_CONFIG_HOME).flatMap((settings) =>
      below(settings, 'google-chrome', 'chromium', 'microsoft-edge', 'BraveSoftware'),
    ),
    ...usualAndMoved('.local/share', XDG_DATA_HOME).flatMap((data) => below(data, 'keyrings', 'kwalletd')),
    ...(process.platform === 'darwin'
      ? below(join(home, 'Library/Application Support'), ...macBrowsers)
      : []),
  ];
}

const below = (folder: string, ...names: string[]) => names.map((name) => join(folder, name));
