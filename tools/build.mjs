// Builds the app and the practice platform into one folder, which git ignores.
import { createHash } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { build as bundle } from 'esbuild';
import { buildCapture } from './build-capture.mjs';
import { buildPage, lateModules, readFirstImports } from './build-page.mjs';

await import('./typescript.mjs');
const { windowWords } = await import('../app/src/settings/window-words.ts');

export const root = join(import.meta.dirname, '..');
export const localFolder = join(root, '.local');
export const buildFolder = join(localFolder, 'build');

const source = join(root, 'app', 'src');
const renderer = join(source, 'renderer');

/** Of the main window's words in one language, returns those that the main process uses too. */
function wordsOfWindow(file) {
  const words = JSON.parse(readFileSync(join(renderer, 'words', 'window', file), 'utf8'));
  return Object.fromEntries(windowWords.map((key) => [key, words[key]]));
}

const onlyItsWords = {
  name: 'only-its-words',
  setup: ({ onLoad }) =>
    onLoad({ filter: /[\\/]words[\\/]window[\\/]\w+[.]json$/ }, ({ path }) => ({
      contents: JSON.stringify(wordsOfWindow(basename(path))),
      loader: 'json',
    })),
};

const common = {
  bundle: true,
  absWorkingDir: root,
  logLevel: 'warning',
  loader: { '.svg': 'text', '.woff2': 'file' },
  target: ['es2023'],
};

/**
 * Leaves out what the app doesn't use of the package `x11`: a server, and most extensions. The app would read this half
 * of the package at every start.
 */
const usedOfX11 = {
  name: 'used-of-x11',
  setup: ({ onResolve }) =>
    onResolve({ filter: /^\.\/(xserver$|ext\/)/ }, ({ path, importer }) =>
      /[\\/]node_modules[\\/]x11[\\/]/.test(importer) && !/big-requests|fixes|randr|xtest/.test(path)
        ? { external: true }
        : null,
    ),
};

/** Options for Node programs. Packages that need their own files at run time aren't bundled. */
const nodePrograms = {
  ...common,
  platform: 'node',
  plugins: [onlyItsWords, usedOfX11],
  splitting: true, // late imports become files of their own, which aren't read at the start
  format: 'esm',
  target: ['node20'],
  external: [
    '@hyzyla/pdfium',
    '@napi-rs/canvas',
    '@napi-rs/keyring',
    'opusscript',
    'pdf-lib',
    'playwright-core',
    'werift',
  ],
  banner: {
    // renamed, since a bundled package may import the same function
    js: "import { createRequire as requireAt } from 'node:module'; const require = requireAt(import.meta.url);",
  },
};

/** Everything that a build is made of. `import-rules.cjs` keeps this code from importing anything else. */
const ingredients = {
  folders: ['app', 'practice-platform', 'tests/support'],
  files: [
    'package.json',
    'package-lock.json',
    'tsconfig.json',
    'tools/build.mjs',
    'tools/build-page.mjs',
    'tools/build-capture.mjs',
  ],
};

/** Builds the app and the practice platform, unless no file has changed since the last build. */
export async function build() {
  const note = join(buildFolder, 'made-of');
  const madeOf = digestOfIngredients(); // read before the build: a file that changes meanwhile is built next time
  if (existsSync(note) && readFileSync(note, 'utf8') === madeOf) return;
  const fresh = `${buildFolder}-${process.pid}`;
  try {
    await buildAnew(fresh, { withTests: true });
    cpSync(fresh, buildFolder, { recursive: true });
  } finally {
    rmSync(fresh, { recursive: true, force: true });
  }
  writeFileSync(note, madeOf);
  clearOldFiles();
}

/**
 * Deletes files that no build has written in the last hour. Newer files of earlier builds stay, since tests that still
 * run may load them.
 */
function clearOldFiles() {
  const hourAgo = Date.now() - 60 * 60_000;
  for (const entry of readdirSync(buildFolder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const lastBuilt = entry.isFile() && statSync(path, { throwIfNoEntry: false })?.mtimeMs;
    if (lastBuilt && lastBuilt < hourAgo) rmSync(path, { force: true });
  }
}

function digestOfIngredients() {
  const inFolders = ingredients.folders
    .flatMap((folder) => readdirSync(join(root, folder), { recursive: true, withFileTypes: true }))
    .filter((entry) => entry.isFile() && !/\.test\.tsx?$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name));
  const digest = createHash('sha1');
  for (const file of [...ingredients.files.map((name) => join(root, name)), ...inFolders.sort()]) {
    digest.update(`\0${file}\0`).update(readFileSync(file));
  }
  return digest.digest('hex');
}

/** Builds only the app, without the test driver and the practice platform, for a release or an installation. */
export const buildProduct = (folder) => buildAnew(folder, { withTests: false });

/** Builds the loader as one file, which needs no file of the app version that it starts. */
export function buildLoader(outfile) {
  const entryPoints = [join(source, 'loader', 'start-loader.ts')];
  return bundle({ ...nodePrograms, entryPoints, outfile, splitting: false, banner: {} });
}

async function buildAnew(buildFolder, { withTests }) {
  const pagesFolder = join(buildFolder, 'pages');
  /** The pages for tests, whose main window lets tests reach its internals (`driven-page.ts`). */
  const drivenPagesFolder = join(buildFolder, 'driven-pages');
  const pages = readdirSync(renderer).filter((name) => existsSync(join(renderer, name, 'index.html')));
  rmSync(buildFolder, { recursive: true, force: true });
  mkdirSync(buildFolder, { recursive: true });
  const script = (name) => ({
    ...common,
    entryPoints: { [name]: join(renderer, scripts[name]) },
    format: 'iife',
  });
  const page = (name, entry, folder) =>
    buildPage(
      {
        entry,
        markup: join(renderer, name, 'index.html'),
        outdir: join(folder, name),
        lateGrounds: name === 'main-window' ? screenGrounds : [],
      },
      common,
    );
  // what starts the browser comes in one file, since it takes half a millisecond to load a further one
  const launch = join(source, 'launch.ts');
  const laterThan = await readFirstImports([launch], { ...nodePrograms, outdir: buildFolder });
  const isLate = laterThan(launch);
  const isFor = (path) => path.startsWith(source) && isLate(path) && path !== join(source, 'start-app.ts');
  await Promise.all([
    bundle({
      ...nodePrograms,
      plugins: [...nodePrograms.plugins, lateModules([{ first: launch, isFor }])],
      entryPoints: {
        main: join(source, 'start-app.ts'),
        ...(withTests && {
          'driven-app': join(root, 'tests', 'support', 'driven-app.ts'),
          'empty-window': join(root, 'tests', 'support', 'empty-window.ts'),
          'practice-platform': join(root, 'practice-platform', 'main.ts'),
        }),
      },
      outdir: buildFolder,
      outExtension: { '.js': '.mjs' },
    }),
    // bundled separately: code that they share with the main process would otherwise be split into more files
    ...Object.entries(processesOfTheirOwn).map(([name, entry]) =>
      bundle({
        ...nodePrograms,
        entryPoints: [join(source, entry)],
        outfile: join(buildFolder, `${name}.mjs`),
        splitting: false,
      }),
    ),
    // each page separately: a file that pages share would be requested only after the page's own script has arrived
    ...pages.map((name) => page(name, join(renderer, name, 'start.ts'), pagesFolder)),
    buildPage(
      {
        entry: join(renderer, 'live-team', 'start.ts'),
        markup: join(renderer, 'live-team', 'agents-live.html'),
        outdir: join(pagesFolder, 'live-team'),
        below: '/agents-live/',
      },
      common,
    ),
    withTests && page('main-window', join(root, 'tests', 'support', 'driven-page.ts'), drivenPagesFolder),
    bundle({ ...script('bridge'), outdir: buildFolder }),
    bundle({ ...script('live-team-bridge'), outdir: buildFolder }),
    bundle({ ...script('capture-bar-bridge'), outdir: buildFolder }),
    buildCapture(join(source, 'switching'), buildFolder, common),
    bundle({ ...script('theme'), outdir: pagesFolder }),
    bundle({ ...script('capture-worklet'), outdir: pagesFolder }),
    bundle({ ...script('canvas-theme'), outdir: join(pagesFolder, 'live-team') }),
  ]);
  const isShared = (path) => path !== join(pagesFolder, 'main-window');
  if (withTests) cpSync(pagesFolder, drivenPagesFolder, { recursive: true, filter: isShared });
  const hostApp = join(source, 'shell', 'host-app');
  cpSync(hostApp, join(buildFolder, 'host-app'), { recursive: true });
  await bundle({
    ...common,
    entryPoints: [join(hostApp, 'page-guard.js')], // the other scripts of the folder import nothing
    outdir: join(buildFolder, 'host-app'),
    format: 'iife',
  });
  cpSync(join(root, 'app', 'assets', 'icon.png'), join(buildFolder, 'host-app', 'icon.png'));
  const bridgeServer = 'qv-bridge-mcp.mjs'; // an AI program starts it, as a process of its own
  cpSync(join(source, 'local-actions', 'ai-programs', bridgeServer), join(buildFolder, bridgeServer));
  cpSync(join(root, 'app', 'assets'), join(buildFolder, 'assets'), { recursive: true });
  for (const script of ['hebrew', 'latin']) {
    const face = `heebo-${script}-wght-normal.woff2`; // for the captions of videos
    const fonts = join(root, 'node_modules', '@fontsource-variable', 'heebo', 'files');
    cpSync(join(fonts, face), join(buildFolder, 'assets', face));
  }
  // English and Hebrew are part of the code already
  const { en, he, ...translated } = wordsByLanguage(join(source, 'settings', 'words'));
  for (const language in translated) Object.assign(translated[language], wordsOfWindow(`${language}.json`));
  writeFileSync(join(buildFolder, 'i18n-main.generated.json'), JSON.stringify(translated));
  const releaseNotes = join(root, 'app', 'release-notes');
  mkdirSync(join(buildFolder, 'release-notes'));
  for (const version of readdirSync(releaseNotes)) {
    const words = wordsByLanguage(join(releaseNotes, version));
    const lines = Object.entries(words).map(([language, own]) => [
      language,
      Object.entries(words.en).map(([key, english]) => own[key] || english),
    ]);
    const file = join(buildFolder, 'release-notes', `${version}.json`);
    writeFileSync(file, JSON.stringify(Object.fromEntries(lines)));
  }
}

/**
 * For `lateGrounds` of `buildPage`: the module that each group of screens always loads first. This keeps the code that
 * a group shares in few files.
 */
const screenGrounds = [
  { first: 'screens/host/index.ts', folders: [''] },
  { first: 'web-screens/host/index.ts', folders: ['web-screens'] },
  {
    first: 'web-screens/outreach/index.ts',
    folders: ['outreach', 'campaigns', 'workflows', 'messages'].map((name) => `web-screens/${name}`),
  },
  { first: 'web-screens/phone-agents/index.ts', folders: ['web-screens/phone-agents'] },
].map(({ first, folders }) => ({
  first: join(renderer, first),
  folders: folders.map((folder) => join(renderer, folder, '/')),
}));

/** The words of all languages in a folder with one file for each. The main process reads them from a single file. */
function wordsByLanguage(folder) {
  const files = readdirSync(folder).filter((name) => name !== 'notes.json');
  return Object.fromEntries(
    files.map((name) => [basename(name, '.json'), JSON.parse(readFileSync(join(folder, name), 'utf8'))]),
  );
}

const processesOfTheirOwn = {
  'document-worker': 'pages/documents/document-worker.ts',
  'input-helper': 'shell/desktop/input-helper/start.ts',
};

/** Small scripts outside the pages' own bundles. Most run before a page's first script. */
const scripts = {
  bridge: 'bridge/bridge.ts',
  'live-team-bridge': 'live-team-bridge/bridge.ts',
  'capture-bar-bridge': 'capture-bar/bridge.ts',
  theme: 'look/theme.ts',
  'capture-worklet': 'shared/capture-worklet.ts',
  'canvas-theme': 'live-team/page/theme-at-start.ts',
};

if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) await build();
