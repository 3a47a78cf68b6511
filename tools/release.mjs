// `npm run release -- VERSION [--out FOLDER] [--channel NAME] [--min-loader N]`: builds and signs that version's
// payload. `--new-key` writes a private key to the file that QV_RELEASE_KEY names, and prints its entry for the list of
// public keys.
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { installMissing } from './install.mjs';

await installMissing();
await import('./typescript.mjs');
const { localFolder } = await import('./build.mjs');
const { buildPayload, toolSettings } = await import('./payload.ts');
const { checkRelease, filesIn, newPrivateKey, publicEntry, writeRelease } =
  await import('./signed-release.ts');
const { isVersion } = await import('../app/src/loader/update-verify.ts');

try {
  const { values: options, positionals } = parseArgs({
    allowPositionals: true,
    options: {
      'new-key': { type: 'boolean' },
      out: { type: 'string', default: join(localFolder, 'releases') },
      channel: { type: 'string' },
      'min-loader': { type: 'string', default: '1' },
    },
  });
  const keyFile = process.env.QV_RELEASE_KEY;
  if (!keyFile) throw new Error('Set QV_RELEASE_KEY to the file of the private key, outside the repository.');
  if (options['new-key']) makeKey(keyFile);
  else await release(positionals[0], readFileSync(keyFile, 'utf8'), options);
} catch (failure) {
  console.error(failure.message);
  process.exit(1);
}

function makeKey(file) {
  const key = newPrivateKey();
  writeFileSync(file, key, { flag: 'wx', mode: 0o600 });
  console.error(`The private key is in ${file}. Put this in the list of public keys:`);
  console.log(JSON.stringify([publicEntry(key)], null, 2));
}

async function release(version, key, { out, channel, 'min-loader': minLoader }) {
  if (!isVersion(version)) throw new Error('Name the version as three numbers, such as 1.2.0.');
  if (!/^[1-9]\d*$/.test(minLoader)) throw new Error('--min-loader is a whole number from 1 on.');
  if (existsSync(join(out, version)))
    throw new Error(`${join(out, version)} exists: a version is released once.`);
  const settings = toolSettings(version);
  const tree = mkdtempSync(join(tmpdir(), 'zevovozo-release-'));
  try {
    await buildPayload(tree, settings);
    const files = filesIn(tree);
    if (!files[`release-notes/${version}.json`])
      console.warn(`There is no app/release-notes/${version}/en.json.`);
    const build = JSON.parse(files['build-info.json']);
    const made = writeRelease(resolve(out), files, key, {
      ...build,
      version,
      channel,
      min_loader: Number(minLoader),
    });
    try {
      checkRelease(made, settings.keys);
    } catch (failure) {
      rmSync(made.dir, { recursive: true });
      throw new Error(`No installation would take this release: ${failure.message}. See QV_UPDATE_KEYS.`);
    }
    console.log(`Version ${version} is signed and checked: ${made.dir}`);
  } finally {
    rmSync(tree, { recursive: true, force: true });
  }
}
