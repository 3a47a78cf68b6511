// Builds one page: a script and a style sheet that load at once, and a file for each module that the page loads later.
//
// A module that the page imports only by `import()` gets a file of its own, with its styles and its English words. Each
// other language has a file, which loads only if the owner uses that language. Code that all screens share is one file,
// and `screenGrounds` in `build.mjs` has a row for each group of screens that share more code. Tests use the pages in
// `driven-pages/`, whose main window lets tests reach its internals.
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join, relative } from 'node:path';
import { build as bundle } from 'esbuild';

/**
 * `entry` is the page's first module, `markup` its HTML file; `common` are the options of every bundle. `below` is the
 * path of the page's files, if the page itself has another path. Each of `lateGrounds` is shared code that loads late:
 * the module `first` always loads before the code in `folders`.
 */
export async function buildPage({ entry, markup, outdir, below = '', lateGrounds = [] }, common) {
  const options = { ...common, outdir, format: 'esm', metafile: true };
  const named = (path) => relative(common.absWorkingDir, path);
  const laterThan = await readFirstImports([entry, ...lateGrounds.map(({ first }) => first)], {
    ...options,
    plugins: [asText(common)],
  });
  const isLate = laterThan(entry);
  const grounds = [{ first: entry, isFor: isLate }];
  for (const { first, folders } of lateGrounds) {
    const isLater = laterThan(first);
    const isFor = (path) =>
      isLate(path) && isLater(path) && folders.some((folder) => path.startsWith(folder));
    grounds.push({ first, isFor });
  }

  const { metafile } = await bundle({
    ...options,
    entryPoints: { start: entry },
    splitting: true,
    minify: true,
    charset: 'utf8',
    sourcemap: 'external', // for the crash log
    sourcesContent: false,
    plugins: [asText(common), withEnglish, lateWords, lateModules(grounds), lateSheets(isLate, common)],
  });
  // deletes the copies of the page's first style sheet that the bundler makes for every late file
  for (const name of readdirSync(outdir)) if (/(?<!^start)\.css/.test(name)) rmSync(join(outdir, name));
  for (const [file, { entryPoint }] of Object.entries(metafile.outputs)) {
    if (!entryPoint?.endsWith('.json')) continue;
    rmSync(join(common.absWorkingDir, `${file}.map`)); // a table of words needs no source map
    if (noLanguage.test(entryPoint)) rmSync(join(common.absWorkingDir, file));
  }
  // the page directly loads the file with the entry module, which isn't `start.js` if late files use that module too
  const [script, { imports }] = Object.entries(metafile.outputs).find(
    ([file, { inputs }]) => file.endsWith('.js') && named(entry) in inputs,
  );
  // preloads the files that the first script imports: the browser would request them only after reading that script
  const preloads = imports
    .filter(({ kind }) => kind === 'import-statement')
    .map(({ path }) => `<link rel="modulepreload" href="${below}${basename(path)}" />`);
  const html = readFileSync(markup, 'utf8')
    .replace('"start.js"', `"${below}${basename(script)}"`)
    .replace('"start.css"', `"${below}start.css"`)
    .replace('</head>', `${preloads.join('')}</head>`);
  writeFileSync(join(outdir, basename(markup)), html);
}

/**
 * Returns a function `laterThan`. After `const isLate = laterThan(first)`, `isLate(path)` tells whether a module loads
 * later than `first` and all that it imports. `first` has to be one of `entries`.
 */
export async function readFirstImports(entries, options) {
  const { metafile } = await bundle({
    ...options,
    entryPoints: entries,
    metafile: true,
    write: false,
    plugins: [...options.plugins, withoutLateImports],
  });
  const named = (path) => relative(options.absWorkingDir, path);
  return (first) => {
    const atOnce = new Set([named(first)]);
    for (const path of atOnce) {
      for (const { path: next, external } of metafile.inputs[path].imports) external || atOnce.add(next);
    }
    return (path) => !atOnce.has(named(path));
  };
}

const withoutLateImports = {
  name: 'without late imports',
  setup(build) {
    build.onResolve({ filter: /./ }, ({ kind }) => (kind === 'dynamic-import' ? { external: true } : null));
  },
};

/**
 * Makes `import text from './routine.ts?raw'` return the one function that the module exports, as the text of an
 * expression. The function runs in other people's pages, so older browsers must understand it too.
 */
const asText = ({ logLevel }) => ({
  name: 'a function as text',
  setup(build) {
    build.onResolve({ filter: /\?raw$/ }, ({ path, resolveDir }) => ({
      path: join(resolveDir, path),
      namespace: 'as-text',
    }));
    build.onLoad({ filter: /\?raw$/, namespace: 'as-text' }, async ({ path }) => {
      const file = path.replace('?raw', '');
      const { outputFiles } = await bundle({
        entryPoints: [file],
        bundle: true,
        minify: true,
        write: false,
        format: 'iife',
        globalName: 'own',
        target: 'es2018',
        logLevel,
      });
      const code = outputFiles[0].text.trim();
      const contents = `(function(){${code}return Object.values(own)[0]})()`;
      return { contents, loader: 'text', watchFiles: [file] };
    });
  },
});

/**
 * Files that lie beside the translations, but aren't loaded by pages: English is part of the code, and the others are
 * only for translators.
 */
const noLanguage = /\b(en|notes|languages)\.json$/;

/**
 * English words are bundled into the code that imports them. ``import(`./words/${language}.json`)`` covers English too,
 * and would otherwise put it into another file.
 */
const withEnglish = {
  name: 'with English',
  setup(build) {
    build.onResolve({ filter: /^\.\.?\/.*\ben\.json$/ }, ({ kind, path, resolveDir }) =>
      kind === 'import-statement' ? { path: join(resolveDir, path), suffix: '?at-once' } : null,
    );
  },
};

/** Makes each table of words one value. The bundler would make a variable for each word, which loads much slower. */
const lateWords = {
  name: 'late words',
  setup(build) {
    build.onLoad({ filter: /\.json$/ }, ({ path, suffix }) => {
      if (suffix) return null;
      const words = JSON.stringify(JSON.parse(readFileSync(path, 'utf8')));
      return { contents: `export default JSON.parse(${JSON.stringify(words)});`, loader: 'js' };
    });
  },
};

/**
 * The bundler makes a file for each set of modules that are used together, which would split the first script of a page
 * or program into dozens of files. So every late module also imports the first module, which keeps that script in one
 * file. In the same way, the later modules of a group of screens import the first module of that group.
 */
export const lateModules = (grounds) => ({
  name: 'late modules',
  setup(build) {
    build.onLoad({ filter: /\.tsx?$/ }, ({ path }) => {
      const used = grounds.filter(({ isFor }) => isFor(path));
      if (!used.length) return null;
      const imports = used.map(({ first }) => `import ${JSON.stringify(first)};`);
      const contents = [readFileSync(path, 'utf8'), ...imports].join('\n');
      return { contents, loader: path.endsWith('x') ? 'tsx' : 'ts' };
    });
  },
});

/** Turns each style sheet that only late code imports into a script that adds it to the page before that code runs. */
const lateSheets = (isLate, { target, logLevel }) => ({
  name: 'late sheets',
  setup(build) {
    build.onLoad({ filter: /\.css$/ }, async ({ path }) => {
      if (!isLate(path)) return null;
      const options = { entryPoints: [path], bundle: true, minify: true, write: false, target, logLevel };
      const sheet = JSON.stringify((await bundle(options)).outputFiles[0].text);
      const contents = `document.head.appendChild(document.createElement('style')).textContent = ${sheet};`;
      return { contents, loader: 'js' };
    });
  },
});
