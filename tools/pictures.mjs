// `npm run pictures` saves pictures of all scenes; `-- sign-in` only scenes with "sign-in" in their names;
// `-- --language de` all scenes in German.
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { installMissing, installPracticeDesktop } from './install.mjs';

const { values, positionals } = parseArgs({
  options: { language: { type: 'string', multiple: true, default: ['en', 'he'] } },
  allowPositionals: true,
});
process.env.QV_BROWSER = await installMissing();
await installPracticeDesktop();
await import('./typescript.mjs');
const { build, localFolder } = await import('./build.mjs');
const { savePictures } = await import('./pictures.ts');
await build();
const page = await savePictures(join(localFolder, 'pictures'), positionals, values.language);
console.log(`The pictures, side by side: ${page}`);
