/**
 * Downloads and runs the full installer, for versions that can't be installed as an update. Only at the owner's
 * request. Checks the hash, and the signature, which even a compromised platform can't fake.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { readJson } from '../foundation/json-file.ts';
import { asFields, asList, textOrJson } from '../foundation/outside-values.ts';
import { compareVersions } from '../loader/update-verify.ts';
import { cut } from '../shared/cut.ts';
import { messageOf } from '../shared/error-mark.ts';
import type { FullInstallOffer, InstallProgress } from '../shared/records/update.ts';
import { checkUrl, download } from './installer-download.ts';
import * as windows from './installer-on-windows.ts';

const PUBLISHER = 'Zevovozo';
const ALLOWED_HOSTS = ['zevovozo.example', 'www.zevovozo.example'];

export interface InstallerOptions {
  apiBase: string;
  /** The running version. If it is given, the installer must be newer. */
  running?: string;
  report(step: InstallProgress): void;
  /** Called after the download, which may take long. If it returns false, the installer isn't started. */
  mayEnd?(): Promise<boolean>;
  dir?: string;
  timeoutMs?: number;
  readSignature?: typeof windows.readSignature;
  launchAfterExit?: typeof windows.launchAfterExit;
}

type InstallerOutcome = { ok: true; file: string; dry_run?: true } | { ok: false; error: string };

/** Downloads the installer and, except in a dry run, has it started when this process has ended. Never throws. */
export async function run(
  offer: Partial<FullInstallOffer>,
  options: InstallerOptions,
): Promise<InstallerOutcome> {
  const { apiBase, running, dir = join(tmpdir(), 'zevovozo-update'), timeoutMs } = options;
  const { readSignature = windows.readSignature, launchAfterExit = windows.launchAfterExit } = options;
  const { download_url = '', installer_sha256: sha256 = '', installer_size: size = 0 } = offer;
  const report = (phase: InstallProgress['phase'], progress: number, error = '') =>
    options.report({ phase, progress, error });
  try {
    const { publisher, hosts } = publisherOfBuild();
    const { url, name, version } = checkUrl(download_url, apiBase, hosts);
    if (running && compareVersions(version, running) <= 0)
      throw new Error(`no full installer newer than ${running} yet`);
    const onProgress = (share: number) => report('downloading', share);
    onProgress(0);
    const file = await download({ url, name, sha256, size, dir, timeoutMs, onProgress });
    report('verifying', 1);
    verifySignature(await readSignature(file), publisher);
    if (process.env['QV_UPDATE_INSTALL_DRY_RUN'] === '1') {
      report('verified', 1);
      return { ok: true, file, dry_run: true };
    }
    if (options.mayEnd && !(await options.mayEnd())) return { ok: false, error: 'put off' };
    report('installing', 1);
    await launchAfterExit(file);
    return { ok: true, file };
  } catch (failure) {
    const error = cut(messageOf(failure), 200);
    report('error', 0, error);
    return { ok: false, error };
  }
}

/** The publisher and its download hosts, from a file of the build that no settings or variables can change. */
function publisherOfBuild() {
  const told = asFields(readJson(fileURLToPath(new URL('maker.json', import.meta.url))));
  const hosts = asList(told['hosts']).map(textOrJson);
  return {
    publisher: textOrJson(told['publisher']) || PUBLISHER,
    hosts: hosts.length ? hosts : ALLOWED_HOSTS,
  };
}

function verifySignature({ status, subject }: windows.SignatureVerdict, publisher: string) {
  if (status !== 'Valid')
    throw new Error(`the installer signature is not valid (${cut(status || 'unknown', 40)})`);
  if (!namesIn(subject).includes(publisher)) throw new Error(`the installer is not signed by ${publisher}`);
}

/** The values of CN and O in a certificate's subject. Inside quotes a comma doesn't separate, and "" is a quote. */
function namesIn(subject: string): string[] {
  const components = subject.match(/(?:"[^"]*(?:"|$)|[^,"])+/g) ?? [];
  return components.flatMap((component) => {
    const value = /^\s*(?:CN|O)=(.*)$/s.exec(component)?.[1]?.trim();
    return value === undefined
      ? []
      : [
          value
            .replace(/^"(.*)"$/s, '$1')
            .replaceAll('""', '"')
            .trim(),
        ];
  });
}
