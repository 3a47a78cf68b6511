// `npm run bench` measures everything; `npm run bench -- ground` only areas and files with "ground" in their names.
import { installMissing } from './install.mjs';

process.env.QV_BROWSER = await installMissing();
await import('./typescript.mjs');
const { build } = await import('./build.mjs');
const { runBench } = await import('./bench.ts');
await build();
process.exit((await runBench(process.argv.slice(2))) ? 0 : 1);
