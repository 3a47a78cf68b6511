// `npm run package [-- FOLDER]` makes an installation that needs only Node and a browser. `node FOLDER` starts it.
import { join, resolve } from 'node:path';
import { installMissing } from './install.mjs';

await installMissing();
await import('./typescript.mjs');
const { localFolder } = await import('./build.mjs');
const { buildPayload, makeInstallation, removeInstallation, toolSettings } = await import('./payload.ts');

try {
  const folder = resolve(process.argv[2] ?? join(localFolder, 'package'));
  const settings = toolSettings();
  removeInstallation(folder);
  await buildPayload(folder, settings);
  await makeInstallation(folder);
  console.log(`Version ${settings.version} is packaged. Start it with: node "${folder}"`);
  if (!settings.keys.length)
    console.log('It trusts no key, so it will accept no update. See QV_UPDATE_KEYS.');
} catch (failure) {
  console.error(failure.message);
  process.exit(1);
}
