// `npm run pictures`; `npm run pictures -- sign-in` saves the scenes so named.
import { join } from 'node:path';
import { installMissing, installPracticeDesktop } from './install.mjs';

process.env.QV_BROWSER = await installMissing();
await installPracticeDesktop();
await import('./typescript.mjs');
const { build, localFolder } = await import('./build.mjs');
const { savePictures } = await import('./pictures.ts');
await build();
const page = await savePictures(join(localFolder, 'pictures'), process.argv.slice(2));
console.log(`The pictures, side by side: ${page}`);
