// The service from which the app gets its updates: serves a folder of real, signed releases of the app. It needs no
// session.
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { promisify } from 'node:util';
import type { Ground } from '../ground.ts';
import type { Area } from '../server/area.ts';
import { html, onPress } from '../server/page.ts';
import { Refusal, type Call, type Routes } from '../server/routes.ts';
import { deliveries, type Delivery } from './deliveries.ts';
import { releaseKinds, type ReleaseKind } from './kinds.ts';

const byVersion = (one: string, other: string) => one.localeCompare(other, 'en', { numeric: true });
const installerName = (version: string) => `Zevovozo-Setup-${version}-win-x64.exe`;

export function open({ server }: Ground) {
  /** The folder in which `npm start -- --installed` builds releases and installs the app. */
  let workshop = resolve('.local', 'installed');
  let newest: { version: string; kind: ReleaseKind } | undefined;
  let minSupported = '';
  let delivery: Delivery = 'normal';
  let installer: Buffer | undefined;

  const releases = () => join(workshop, 'releases');
  const read = (version: string, name: string) => readFileSync(join(releases(), version, name));
  const versions = () => (existsSync(releases()) ? readdirSync(releases()) : []).sort(byVersion);
  const hasInstallation = () => existsSync(join(workshop, 'payload'));
  const installerBytes = () => (installer ??= Buffer.alloc(6 * 1024 * 1024, 'A practice installer. '));

  /** From now on offers this release of the folder to the app as the newest one. */
  function offer(version: string, kind: ReleaseKind = 'good') {
    if (!versions().includes(version)) throw new Refusal(404, `There is no ${join(releases(), version)}`);
    newest = { version, kind };
    if (kind === 'required') minSupported = version;
  }

  /** Creates the next version from the installed app's own files, and returns its number. */
  async function publish(kind: ReleaseKind = 'good') {
    if (!hasInstallation()) throw new Refusal(409, 'Start the app with `npm start -- --installed` first');
    const installed: string = JSON.parse(
      readFileSync(join(workshop, 'payload', 'package.json'), 'utf8'),
    ).version;
    const highest = [installed, ...versions()].sort(byVersion).at(-1)!;
    const version = highest.replace(/\d+$/, (last) => String(Number(last) + 1));
    await promisify(execFile)(process.execPath, [
      resolve('tools', 'practice-release.mjs'),
      workshop,
      version,
      kind,
    ]);
    offer(version, kind);
    return version;
  }

  function latest({ query }: Call) {
    const current = query.get('current') ?? '';
    const policy = { required: byVersion(current, minSupported) < 0, min_supported: minSupported };
    if (!newest || byVersion(current, newest.version) >= 0)
      return { update: null, latest: newest?.version ?? current, ...policy };
    const { version, kind } = newest;
    const manifest = String(read(version, 'manifest.json'));
    const hasNotes = existsSync(join(releases(), version, 'notes.json'));
    const needsInstaller =
      kind === 'full-install' || JSON.parse(manifest).min_loader > Number(query.get('loader'));
    const update = {
      version,
      notes: hasNotes ? JSON.parse(String(read(version, 'notes.json'))) : [],
      manifest,
      signature: String(read(version, 'manifest.sig')),
      payload_url: `/api/${delivery === 'foreign' ? 'uploads' : 'desktop/releases'}/${version}/payload`,
      ...(needsInstaller && fullInstall(version)),
    };
    return { update, latest: version, ...policy };
  }

  function fullInstall(version: string) {
    const origin = delivery === 'foreign' ? 'https://downloads.elsewhere.example' : server.address;
    return {
      needs_full_install: true,
      download_url: `${origin}/downloads/desktop/${version}/${installerName(version)}`,
      installer_version: version,
      installer_sha256: createHash('sha256').update(installerBytes()).digest('hex'),
      installer_size: installerBytes().length,
    };
  }

  function oneOf<Name extends string>(table: Record<Name, unknown>, name: unknown) {
    if (!Object.hasOwn(table, String(name)))
      throw new Refusal(422, `Choose one of: ${Object.keys(table).join(', ')}`);
    return name as Name;
  }

  const routes: Routes = {
    'GET /api/desktop/releases/latest': (call) => ({ body: latest(call) }),
    'GET /api/desktop/releases/{version}/payload': ({ ids: { version = '' } }) =>
      versions().includes(version) ? deliveries[delivery](read(version, 'payload.zip')) : { status: 404 },
    'GET /downloads/desktop/{version}/{file}': ({ ids: { version = '', file } }) =>
      file === installerName(version) ? deliveries[delivery](installerBytes()) : { status: 404 },
    async 'POST /control/publish'(call) {
      const back = onPress(() => {})(call);
      await publish(oneOf(releaseKinds, call.body['kind'] ?? 'good'));
      return back;
    },
    'POST /control/offer-release': onPress(({ version = '' }) => offer(version)),
    'POST /control/deliver': onPress(({ how }) => void (delivery = oneOf(deliveries, how))),
  };

  function section() {
    const options = (table: object, label: (name: string) => string) =>
      Object.keys(table).map((name) => html`<option value="${name}">${label(name)}</option>`);
    const buttons = Object.entries(releaseKinds).map(
      ([kind, words]) => html`<button name="kind" value="${kind}">${words}</button>`,
    );
    if (!hasInstallation())
      return html`<h2>Updates</h2>
        <p>To try updates, start the app with <code>npm start -- --installed</code>.</p>`;
    return html`
      <h2>Updates</h2>
      <p>
        Newest: ${newest ? `${newest.version} (${newest.kind})` : 'none'}. Downloads arrive: ${delivery}. The
        app asks five seconds after its start, and at “Check for updates”.
      </p>
      <form method="post" action="/control/publish">Publish ${buttons}</form>
      <form method="post" action="/control/deliver">
        <label
          >Downloads
          <select name="how">
            ${options(deliveries, String)}
          </select></label
        >
        <button>Set</button>
      </form>
      <form method="post" action="/control/offer-release">
        <label>A version in ${releases()} <input name="version" size="8" required /></label>
        <button>Offer</button>
      </form>
    `;
  }

  const controls = {
    useWorkshop: (folder: string) => void (workshop = folder),
    deliver: (how: Delivery) => void (delivery = how),
    publish,
    offer,
  };
  return { routes, section, controls } satisfies Area;
}
