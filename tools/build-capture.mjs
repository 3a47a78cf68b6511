// A capture saves the screens of another web application. Builds its parts that run outside the main process: the check
// of requests in the window's page (`barrier.ts`), the crawler, and the functions that the crawler runs in the captured
// pages.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build as bundle } from 'esbuild';

export async function buildCapture(source, buildFolder, common) {
  const core = join(source, 'core');
  const script = (name, entry) =>
    bundle({ ...common, entryPoints: { [name]: join(source, entry) }, format: 'iife', outdir: buildFolder });
  await Promise.all([
    script('capture-barrier', 'barrier.ts'),
    script('capture-core', 'core/start.ts'),
    script('capture-net-hook', 'core/page/nethook-start.ts'),
    script('capture-fill-guard', 'core/page/fill-guard-start.ts'),
    buildPageFunctions(join(core, 'page'), join(buildFolder, 'capture-page.js'), common),
  ]);
}

/** Bundles each function with all that it uses into one text, so that the text can run in any page. */
async function buildPageFunctions(folder, outfile, common) {
  const list = readFileSync(join(folder, 'functions.ts'), 'utf8');
  const names = [...new Set(list.match(/\bsw[A-Z]\w+/g))];
  const texts = await Promise.all(
    names.map(async (name) => {
      const { outputFiles } = await bundle({
        ...common,
        stdin: { contents: `export { ${name} } from './functions.ts';`, resolveDir: folder, loader: 'ts' },
        format: 'iife',
        globalName: 'own',
        loader: {},
        minify: true,
        charset: 'utf8',
        write: false,
      });
      const [{ text }] = outputFiles;
      return `globalThis.${name} = function ${name}(...values) { ${text.trim()} return own.${name}(...values); };`;
    }),
  );
  writeFileSync(outfile, texts.join('\n'));
}
