import { join } from 'node:path';
import { installMissing } from './install.mjs';

process.env.QV_BROWSER = await installMissing();
await import('./typescript.mjs');
const { build, localFolder } = await import('./build.mjs');
const { savePictures } = await import('./pictures.ts');
await build();
console.log(`The pictures, side by side: ${await savePictures(join(localFolder, 'pictures'))}`);
