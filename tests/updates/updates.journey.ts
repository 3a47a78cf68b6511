// An installed app through real restarts. Refused updates are tested beside the loader and the updater.
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { sha256 } from '../../app/src/foundation/file-digest.ts';
import { payloadFiles } from '../../app/src/loader/payload-archive.ts';
import { writeState } from '../../app/src/loader/staged-state.ts';
import { word } from '../../practice-platform/documents/office-files.ts';
import { filesIn } from '../../tools/signed-release.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import { openSection } from '../support/settings.ts';
import { installApp } from './installed-app.ts';

const LONG = 180_000;

async function install() {
  const installed = await installApp();
  onTestFinished(async () => {
    const log = join(installed.computer.profile, 'crash-log.jsonl');
    const crashes = existsSync(log) ? readFileSync(log, 'utf8').split('\n') : [];
    await installed.remove();
    expect(crashes.filter((entry) => entry && !entry.includes('"where":"updating"'))).toEqual([]);
  });
  return installed;
}

/** The element's text without the invisible marks that keep a version number left to right. */
const text = ({ page }: PracticeApp, selector: string) =>
  expect.poll(async () => (await page.locator(selector).innerText()).replace(/[\u2066-\u2069]/g, ''));

const digestOf = (folder: string) =>
  Object.entries(filesIn(folder)).map(([name, bytes]) => name + sha256(bytes));

test(
  'one click brings a newer version with the owner’s session and draft; a broken one brings the installed one back',
  async () => {
    const { launch, restartedBy, releases, installation, computer, platform, state } = await install();
    const shipped = digestOf(installation);
    const first = await releases.publish();
    let app = await launch();
    await app.page.locator('#input:enabled').fill('Half a thought');
    await text(app, '#update-card').toMatch(
      new RegExp(`Version ${first} is ready\\s+Long conversations open faster`),
    );

    app = await restartedBy(() => app.page.locator('#update-card .primary').click());
    await text(app, '#whats-new').toContain(`Updated to version ${first}`);
    await expect.poll(() => app.page.locator('#input').inputValue()).toBe('Half a thought');
    expect(await app.qv2.appInfo()).toMatchObject({ version: first, build_source: 'package' });
    expect(state()).toMatchObject({ pending_boot: null, last_started: { version: first, source: 'update' } });
    await app.page.getByRole('button', { name: 'See what’s new' }).click();
    await text(app, '#workspace').toContain(`What’s new in ${first}`);
    await expect.poll(() => app.qv2.whatsNew()).toBe(null);

    // uses features that need files beside the code, and the keyring's npm package, which only installations contain
    platform.answer('GET /api/agents/files/Note.docx', {
      body: word.file([word.paragraph('Rye')]),
    });
    expect(JSON.stringify(await app.qv2.previewDoc('/api/agents/files/Note.docx'))).toContain('Rye');
    await app.qv2.permissionsSetMode('bypass');
    const { outcome } = platform.queueAction({
      kind: 'run_command',
      payload: { command: 'echo $((6 * 7))' },
    });
    expect(JSON.stringify(await outcome)).toContain('42');
    const keyring = new Promise((resolve) =>
      app.process.on(
        'message',
        ({ method, params }: { method?: string; params: unknown }) => method === 'keyring' && resolve(params),
      ),
    );
    app.process.send({ loadKeyring: true });
    expect(await keyring).toContain('AsyncEntry');

    const second = await releases.publish();
    await app.page.getByRole('button', { name: 'Check for updates' }).click();
    await app.page.getByRole('button', { name: 'Hide until the next version' }).click();
    await text(app, '#btn-update:visible').toBe('Restart to update');
    await expect.poll(() => app.page.locator('#update-card').isVisible()).toBe(false);
    const broken = await releases.publish('throws');
    await app.qv2.updateCheck();
    await text(app, '#update-card:visible').toContain(`Version ${broken} is ready`);

    app = await restartedBy(() => app.page.getByRole('button', { name: 'Restart now' }).click());
    await app.page.locator('#btn-update').click();
    await text(app, '#updates-state').toContain(`Version ${broken} couldn’t start on this computer`);
    expect(await app.qv2.updateStatus()).toMatchObject({ running_source: 'bundled', phase: 'blocked' });
    expect(state().last_failure?.reason).toBe('load: This practice version fails while it loads');
    expect(readdirSync(join(computer.profile, 'updates')), `${first} and ${second} are gone`).toEqual([
      'state.json',
    ]);
    expect(digestOf(installation)).toEqual(shipped);
  },
  LONG,
);

test(
  'if a full installer can’t run here, the owner reads why; a required update blocks the window, also offline, until installed',
  async () => {
    const { launch, restartedBy, releases, computer, platform, state } = await install();
    await releases.publish('full-install');
    let app = await launch();
    await app.mainView();
    await app.qv2.updateCheck();
    await openSection(app, 'desktop');
    await app.page.locator('#btn-open-updates').click();
    await app.page.locator('#workspace').getByRole('button', { name: 'Update now' }).click();
    await text(app, '#workspace .update-failure:visible').toBe(
      'The update didn’t finish: This update has to be installed from the Zevovozo website.',
    );
    await app.page.getByRole('button', { name: 'Download in browser' }).click();
    await text(app, '#workspace').toContain('Couldn’t open the download page.');

    await releases.publish('other-key');
    await app.qv2.updateCheck();
    await text(app, '#updates-state').toBe(
      'Couldn’t update the app. The update couldn’t be verified, so it wasn’t installed.',
    );
    const reconnect = platform.goAway();
    await app.qv2.updateCheck();
    await text(app, '#updates-state').toMatch(/^Couldn’t update the app. Can’t reach Zevovozo/);
    reconnect();

    const required = await releases.publish('required');
    releases.deliver('short');
    await app.qv2.updateCheck();
    await text(app, '#update-gate').toContain(`Update to ${required}`);
    await app.quit();

    const comeBack = platform.goAway();
    app = await launch({ signedOut: true, args: ['--hidden'] });
    await app.page.locator('#update-gate').waitFor();
    comeBack();
    releases.deliver('normal');
    for (const key of ['Escape', 'Escape', 'F1', 'Control+,', 'Control+k'])
      await app.page.keyboard.press(key);
    app.tellWindow('open-diagnostics', {});
    app.pressShortcut();
    await app.qv2.appInfo();
    await expect
      .poll(() =>
        app.page.locator(':is(dialog, .modal):visible').evaluateAll((all) => all.map(({ id }) => id)),
      )
      .toEqual(['update-gate']);
    expect(app.context.pages().filter((page) => page.url().includes('launcher'))).toEqual([]);

    app = await restartedBy(() => app.page.locator('#update-gate .primary').click());
    await app.mainView();
    expect(await app.qv2.updateStatus()).toMatchObject({ running_version: required, required: false });
    await expect
      .poll(async () => [await app.page.locator('#update-gate').count(), state().pending_boot])
      .toEqual([0, null]);

    // as if the loader had given this version up because it was killed twice before it showed a window
    await app.quit();
    writeState(join(computer.profile, 'updates'), { current: null, bad: [required] });
    app = await launch();
    app = await restartedBy(() => app.page.locator('#update-gate .primary').click());
    await app.mainView();
    expect(await app.qv2.updateStatus()).toMatchObject({ running_version: required, required: false });
  },
  LONG,
);

test(
  'a release is built from the app alone, and only with a key that the installations trust',
  async () => {
    const { workshop } = await install();
    const env = { ...process.env, QV_RELEASE_KEY: join(workshop, 'practice-key.pem') };
    const release = (version: string, keys?: string) =>
      execFileSync(process.execPath, ['tools/release.mjs', version, '--out', workshop], {
        env: { ...env, QV_UPDATE_KEYS: keys },
        stdio: 'pipe',
      });
    expect(() => release('9.0.0')).toThrow('this build carries no update key');
    release('9.0.0', join(workshop, 'payload/src/update-keys.json'));
    const files = payloadFiles(readFileSync(join(workshop, '9.0.0/payload.zip')));
    const ofTests = /tests\/support|practice-platform|driven-|loader\/loader/;
    expect([...files].filter(([name, bytes]) => ofTests.test(name + bytes)).map(([name]) => name)).toEqual(
      [],
    );
    expect(JSON.parse(String(files.get('package.json'))).version).toBe('9.0.0');
  },
  LONG,
);
