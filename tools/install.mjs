// Every command runs this first: it installs missing packages and the browser, with Node's own modules only.
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { findBrowser } from '../app/src/shell/browser/find-browser.mjs';
import { missingFonts } from '../app/src/foundation/missing-fonts.mjs';
import { root, run } from './run.mjs';

/** Returns the path of the browser. If something required can't be installed, prints why and ends the command. */
export async function installMissing() {
  process.chdir(root);
  const [packages, browser] = await Promise.allSettled([
    installPackages(),
    installBrowser(),
    installFonts(),
    installFilmPrograms(),
  ]);
  const failures = [packages, browser].filter(({ status }) => status === 'rejected');
  if (!failures.length) return browser.value;
  for (const { reason } of failures) console.error(reason.message);
  process.exit(1);
}

async function installPackages() {
  if (parseInt(process.versions.node) < 20) throw new Error('Please install Node.js 20 or newer.');
  const lock = changedAt('package-lock.json');
  // npm writes this file last, so an install that was cut short counts as none.
  const installed = changedAt('node_modules/.package-lock.json');
  if (installed && installed >= lock && hasEveryPackage()) return;
  console.log('Installing the packages …');
  // `ci` installs everything anew; `install` fetches only what differs from the lock file.
  const command = !lock ? ['install'] : installed ? ['install', '--no-save'] : ['ci'];
  await mustRun(
    'npm',
    [...command, '--include=dev', '--loglevel=error'],
    'The packages could not be installed.',
  );
}

/** Whether every package is installed. File times prove nothing in a copied `node_modules`. */
function hasEveryPackage() {
  const { dependencies, devDependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const names = Object.keys({ ...dependencies, ...devDependencies });
  return names.every((name) => existsSync(join(root, 'node_modules', name)));
}

async function installBrowser() {
  const found = findBrowser();
  if (found) return found;
  if (process.env.QV_BROWSER) throw new Error(`QV_BROWSER names no program: ${process.env.QV_BROWSER}`);
  const advice =
    'Please install Chromium, Google Chrome or Microsoft Edge, or name its program in QV_BROWSER.';
  if (!canInstall()) throw new Error(advice);

  console.log('Installing the browser (package chromium) …');
  await installFromSystem(['chromium'], advice);
  const installed = findBrowser();
  if (!installed) throw new Error(advice);
  return installed;
}

/** Installs missing fonts. Never fails: the app names the fonts that a chosen language lacks. */
async function installFonts() {
  if (!canInstall()) return;
  const fonts = await missingFonts();
  if (!fonts.length) return;
  console.log(`Installing fonts for the app’s languages (${fonts.join(', ')}) …`);
  // fontconfig has the program that lists the installed fonts
  const packages = ['--no-install-recommends', 'fontconfig', ...fonts];
  await installFromSystem(packages, 'Some languages will appear as boxes.').catch(({ message }) =>
    console.error(message),
  );
}

/** The app renders videos with the first two; the third speaks in the practice platform's films. */
const filmPrograms = { 'bin/ffmpeg': 'ffmpeg', 'bin/ffprobe': 'ffmpeg', 'bin/espeak-ng': 'espeak-ng' };

/** Installs missing programs for videos. Never fails: everything else works without them. */
async function installFilmPrograms() {
  const packages = new Set(missingOf(filmPrograms));
  if (!packages.size || !canInstall()) return;
  console.log(`Installing what makes videos (${[...packages].join(', ')}) …`);
  await installFromSystem(['--no-install-recommends', ...packages], 'Videos can’t be rendered.').catch(
    ({ message }) => console.error(message),
  );
}

/** The programs of the practice desktop: path below /usr, and package. Tests that need a missing one are skipped. */
const desktopPrograms = {
  'bin/Xvfb': 'xvfb',
  'bin/openbox': 'openbox',
  'bin/dbus-daemon': 'dbus',
  'bin/xdotool': 'xdotool',
  'bin/dunst': 'dunst',
  'bin/git': 'git',
  'bin/gtk-builder-tool': 'libgtk-3-bin',
  'libexec/at-spi-bus-launcher': 'at-spi2-core',
};

/** Without this font emoji are drawn as empty boxes. */
const emojiFont = {
  name: 'fonts-noto-color-emoji',
  file: '/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf',
};

/** Installs the practice desktop. Returns the packages of the programs that are still missing. */
export async function installPracticeDesktop() {
  const programs = missingOf(desktopPrograms);
  const packages = existsSync(emojiFont.file) ? programs : [...programs, emojiFont.name];
  if (!packages.length || !canInstall()) return programs;
  console.log(`Installing a desktop for the tests (${packages.join(', ')}) …`);
  await installFromSystem(['--no-install-recommends', ...packages], 'The desktop could not be installed.');
  return [];
}

const missingOf = (programs) =>
  Object.entries(programs)
    .filter(([program]) => !existsSync(`/usr/${program}`))
    .map(([, name]) => name);

const canInstall = () => process.getuid?.() === 0 && existsSync('/usr/bin/apt-get');

export async function installFromSystem(packages, failure) {
  // Another checkout may be installing too, and apt fails if its lists are locked. So `flock` makes them take turns.
  const apt = (...args) =>
    mustRun('flock', ['/etc/apt', 'apt-get', '-o', 'DPkg::Lock::Timeout=300', ...args], failure);
  await apt('update'); // a fresh system image has no package lists
  await apt('install', '--yes', ...packages);
}

/** Installs npm packages into a folder of their own below `.local`, apart from the project's packages. */
export async function installModules(name, modules) {
  const folder = join(root, '.local/modules', name);
  const wanted = JSON.stringify({ private: true, dependencies: modules });
  const list = join(folder, 'package.json');
  const isThere = existsSync(join(folder, 'node_modules/.package-lock.json'));
  if (!isThere || readFileSync(list, 'utf8') !== wanted) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(list, wanted);
    const options = ['--prefix', folder, '--no-audit', '--no-fund', '--loglevel=error'];
    await mustRun('npm', ['install', ...options], `${name} can’t be installed.`);
  }
  return join(folder, 'node_modules');
}

const changedAt = (file) => statSync(join(root, file), { throwIfNoEntry: false })?.mtimeMs ?? 0;

async function mustRun(program, args, failure) {
  const { code, output } = await run(program, args, { env: { DEBIAN_FRONTEND: 'noninteractive' } });
  if (code !== 0) throw new Error(`${failure}\n${output.trim().slice(-1500)}`);
}
