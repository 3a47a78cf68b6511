import { chmodSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { deliveries, type Delivery } from '../../../practice-platform/releases/deliveries.ts';
import { inMatchingOrder } from '../../../practice-platform/server/routes.ts';
import { startServer } from '../../../practice-platform/server/server.ts';
import { sha256 } from '../foundation/file-digest.ts';
import type { FullInstallOffer } from '../shared/records/update.ts';
import { run, type InstallerOptions } from './full-installer.ts';

const bytes = Buffer.alloc(300_000, 'setup');
const path = '/downloads/desktop/2.0.0/Zevovozo-Setup-2.0.0-win-x64.exe';
const folder = mkdtempSync(join(tmpdir(), 'qv-'));
const dir = join(folder, 'download');
const server = await startServer(0);
let delivery: Delivery;
server.useRoutes(async () => inMatchingOrder({ [`GET ${path}`]: () => deliveries[delivery](bytes) }));
afterAll(() => server.stop().then(() => rmSync(folder, { recursive: true })));

const launchAfterExit = vi.fn(async () => {});
const report = vi.fn<InstallerOptions['report']>();
const phases = () => [...new Set(report.mock.calls.map(([{ phase }]) => phase))];
beforeEach(() => {
  delivery = 'normal';
  rmSync(dir, { recursive: true, force: true });
  mkdirSync(dir, { mode: 0o700 });
  vi.clearAllMocks();
  vi.unstubAllEnvs();
});

function install(offer: Partial<FullInstallOffer> = {}, { status = 'Valid', subject = 'CN=Zevovozo' } = {}) {
  const named = {
    download_url: server.address + path,
    installer_sha256: sha256(bytes),
    installer_size: bytes.length,
  };
  const readSignature = async () => ({ status, subject });
  const timeoutMs = delivery === 'stalled' ? 300 : undefined;
  const options = {
    apiBase: server.address,
    running: '1.0.0',
    dir,
    timeoutMs,
    report,
    readSignature,
    launchAfterExit,
  };
  return run({ ...named, ...offer }, options);
}

test('a checked installer of ours is handed to the runner, but not on a dry run', async () => {
  const file = join(dir, 'Zevovozo-Setup-2.0.0-win-x64.exe');
  expect(await install({}, { subject: 'CN="Tools, Inc.", O="Zevovozo", C=IL' })).toEqual({ ok: true, file });
  expect(readFileSync(file).equals(bytes)).toBe(true);
  expect(phases()).toEqual(['downloading', 'verifying', 'installing']);
  vi.stubEnv('QV_UPDATE_INSTALL_DRY_RUN', '1');
  expect(await install()).toEqual({ ok: true, file, dry_run: true });
  expect(launchAfterExit.mock.calls).toEqual([[file]]);
});

test.each<[Partial<FullInstallOffer>, Delivery, string]>([
  [{ download_url: '' }, 'normal', 'no installer address'],
  [{ download_url: `http://zevovozo.example${path}` }, 'normal', 'the installer address is not https'],
  [{ download_url: `http://127.0.0.1:1${path}` }, 'normal', 'the installer address is not https'],
  [
    { download_url: `https://zevovozo.example.evil.example${path}` },
    'normal',
    'the installer is not on our server',
  ],
  [{ download_url: `https://zevovozo.example${path}?a` }, 'normal', 'unexpected installer address'],
  [
    { download_url: `https://zevovozo.example${path.replace('2.0.0', '3.0.0')}` },
    'normal',
    'unexpected installer address',
  ],
  [
    { download_url: `https://zevovozo.example${path.replaceAll('2.0.0', '1.0.0')}` },
    'normal',
    'no full installer newer than 1.0.0 yet',
  ],
  [{ installer_sha256: '' }, 'normal', 'the server named no checksum for the installer'],
  [{}, 'wrong-length', 'the installer is not the size the server named'],
  [{}, 'short', 'the installer is not the size the server named'],
  [{}, 'long', 'the installer is larger than allowed'],
  [{}, 'changed', 'the installer checksum does not match'],
  [{}, 'stalled', 'transfer stalled'],
  [{}, 'redirected', 'fetch failed'],
])('%j, %s: "%s", and no file is left', async (offer, how, error) => {
  delivery = how;
  expect(await install(offer)).toEqual({ ok: false, error });
  expect([readdirSync(dir), phases().at(-1), launchAfterExit.mock.calls]).toEqual([[], 'error', []]);
});

test.each([
  ['HashMismatch', 'CN=Zevovozo', 'the installer signature is not valid (HashMismatch)'],
  ['Valid', 'CN=Zevovozo Fans, O=Other', 'the installer is not signed by Zevovozo'],
  ['Valid', 'CN=Other, OU="x, O=Zevovozo, y"', 'the installer is not signed by Zevovozo'],
  ['Valid', 'CN="x"", O=Zevovozo, ""y"', 'the installer is not signed by Zevovozo'],
])('the signature %s of %s is refused', async (status, subject, error) => {
  expect(await install({}, { status, subject })).toEqual({ ok: false, error });
  expect(launchAfterExit).not.toHaveBeenCalled();
});

test.skipIf(process.platform === 'win32')(
  'nothing is downloaded into a folder that others can enter',
  async () => {
    chmodSync(dir, 0o777);
    expect(await install()).toEqual({ ok: false, error: 'the download folder is open to other users' });
  },
);
