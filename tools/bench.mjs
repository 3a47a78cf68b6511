// `npm run bench`; `npm run bench -- ground` measures the areas and files so named.
import { installMissing } from './install.mjs';

process.env.QV_BROWSER = await installMissing();
await import('./typescript.mjs');
const { build } = await import('./build.mjs');
const { runBench } = await import('./bench.ts');
await build();
process.exit((await runBench(process.argv.slice(2))) ? 0 : 1);
