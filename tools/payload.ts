// A payload is the app's own code, pages and words in one folder. An installation is a payload that also has the
// loader, which chooses at each start whether the installed version or an update runs.
import { execFileSync } from 'node:child_process';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { errorCode } from '../app/src/foundation/file-errors.ts';
import type { UpdateKey } from '../app/src/loader/update-verify.ts';
import { buildLoader, buildProduct, root } from './build.mjs';

interface PayloadSettings {
  version: string;
  keys: UpdateKey[];
  /** The download of `ffmpeg` that the app may install; see `video/encoder/pinned-build.ts`. */
  encoder?: object;
  /** Who signs the full installer, and the hosts that may serve it. The app has a default for each. */
  maker?: { publisher?: string; hosts?: string[] };
}

const LOADER = 'src/loader.mjs';
const readJson = (file: string) => JSON.parse(readFileSync(file, 'utf8'));
const writeJson = (file: string, value: unknown) => writeFileSync(file, JSON.stringify(value, null, 2));

export const checkoutVersion = (): string => readJson(join(root, 'package.json')).version;

/** Settings from the tool's environment variables. The running app reads none of these. */
export function toolSettings(version = checkoutVersion()): PayloadSettings {
  const { QV_UPDATE_KEYS, QV_PUBLISHER: publisher, QV_DOWNLOAD_HOSTS = '' } = process.env;
  const keys = readJson(QV_UPDATE_KEYS || join(root, 'app', 'src', 'update-keys.json'));
  const encoder = process.env['QV_ENCODER_BUILD'] ? readJson(process.env['QV_ENCODER_BUILD']) : undefined;
  return {
    version,
    keys,
    encoder,
    maker: { publisher, hosts: QV_DOWNLOAD_HOSTS.split(/[\s,]+/).filter(Boolean) },
  };
}

/** `buildCode` fills the payload's `src`: by default with the app alone, without test driver and practice platform. */
export async function buildPayload(
  folder: string,
  { version, keys, encoder = {}, maker = {} }: PayloadSettings,
  buildCode: (folder: string) => unknown = buildProduct,
) {
  const code = join(folder, 'src');
  mkdirSync(folder, { recursive: true });
  await buildCode(code);
  renameSync(join(code, 'release-notes'), join(folder, 'release-notes'));
  writeJson(join(code, 'update-keys.json'), keys);
  writeJson(join(code, 'maker.json'), maker);
  writeJson(join(code, 'encoder-build.json'), encoder);
  writeJson(join(folder, 'package.json'), { name: 'zevovozo-desktop', version, type: 'module' });
  writeJson(join(folder, 'build-info.json'), { build_sha: revision(), built_at: new Date().toISOString() });
}

/** Adds to a payload what only a full install brings: the loader, and the one package that can't be bundled. */
export async function makeInstallation(folder: string) {
  await buildLoader(join(folder, LOADER));
  const description = join(folder, 'package.json');
  writeJson(description, { ...readJson(description), main: LOADER });
  const scope = join('node_modules', '@napi-rs');
  for (const name of readdirSync(join(root, scope)).filter((name) => name.startsWith('keyring')))
    cpSync(join(root, scope, name), join(folder, scope, name), { recursive: true, dereference: true });
}

export const loaderOf = (installation: string) => join(installation, LOADER);

/** Removes an earlier installation, but refuses a folder that holds anything else. */
export function removeInstallation(folder: string) {
  if (existsSync(folder) && readdirSync(folder).length && !existsSync(loaderOf(folder)))
    throw new Error(`${folder} holds other files. Name an empty folder.`);
  rmSync(folder, { recursive: true, force: true });
}

/** The commit of this checkout; empty outside a repository. */
function revision() {
  try {
    return execFileSync('git', ['rev-parse', 'HEAD'], { cwd: root, encoding: 'utf8', stdio: 'pipe' }).trim();
  } catch (failure) {
    console.warn(`This build has no revision: git failed ${errorCode(failure)}`);
    return '';
  }
}
