// `npm test`: everything that can be checked, side by side, with one short summary and one exit code.
// `node tools/test.mjs unit` runs one step, `node tools/test.mjs sign-in` tests in files with "sign-in" in their names,
// `node tools/test.mjs changed` the cheap steps and the tests that this branch's changes touch.
import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { changedFiles, isJourney, testsTouchedBy } from './changed-tests.mjs';
import { installMissing, installPracticeDesktop } from './install.mjs';
import { root, run } from './run.mjs';
import { withSecondRun } from './second-run.mjs';

const steps = {
  types: checkTypes,
  imports: checkImports,
  styles: checkStyles,
  unit: () => runTests('unit'),
  journeys: () => runTests('journeys'),
};
const folders = ['app', 'practice-platform', 'tests', 'tools'];
const mostShown = 20;

const cheapSteps = ['types', 'imports', 'styles'];
const testSteps = ['unit', 'journeys'];

const asked = process.argv.slice(2);
const onlyChanged = asked.includes('changed');
const named = asked.filter((word) => Object.hasOwn(steps, word));
const words = asked.filter((word) => !named.includes(word) && word !== 'changed');
const chosen = new Set(asked.length ? named : Object.keys(steps));
if (onlyChanged) cheapSteps.forEach((step) => chosen.add(step));
if ((onlyChanged || words.length) && !testSteps.some((step) => chosen.has(step))) {
  testSteps.forEach((step) => chosen.add(step));
}

process.env.QV_BROWSER = await installMissing();
// imported only here, because it needs a package that `installMissing` may have had to install first
const { asksForOpenBusiness, lateBusinessIn } = await import('./late-business.mjs');
if (testSteps.some((step) => chosen.has(step))) await installPracticeDesktop();
const cruised = chosen.has('imports') && readImports();
const touched = onlyChanged && touchedTests();
const firstResults = await Promise.all([...chosen].map(runStep));
// Journeys that ran out of time run again only now, when nothing else of this run keeps the machine busy.
const results = await Promise.all(
  firstResults.map((result) => (result.name === 'journeys' ? withSecondRun(result, runAlone) : result)),
);

const failures = results.flatMap((result) => result.failures);
for (const { where, what } of failures.slice(0, mostShown)) {
  console.log(`\n${where}\n  ${what.replaceAll('\n', '\n  ')}`);
}
if (failures.length > mostShown) console.log(`\n… and ${failures.length - mostShown} more`);

const tests = results.flatMap((result) => result.tests ?? []);
if (words.length && !tests.length && !failures.length) {
  console.log(`\nNo test is in a file named like this: ${words.join(' ')}`);
  process.exit(1);
}
for (const told of results.flatMap((result) => result.told ?? [])) console.log(`\n${told}`);
const count = (...states) => tests.filter(({ state }) => states.includes(state)).length;
const passed = count('passed') + results.filter((one) => !one.tests && !one.failures.length).length;
const skipped = count('skipped', 'pending');
console.log(`\n${passed} passed, ${failures.length} failed${skipped ? `, ${skipped} skipped` : ''}`);
process.exit(failures.length ? 1 : 0);

/** Runs a step. Each of its failures has a place and what was expected. A step without tests counts as one test. */
async function runStep(name) {
  const started = Date.now();
  const result = withEveryFailure(name, await steps[name]());
  const seconds = ((Date.now() - started) / 1000).toFixed(1);
  const outcome = result.failures.length ? `${result.failures.length} failed` : 'ok';
  console.log(`${name.padEnd(10)}${outcome.padEnd(12)}${seconds.padStart(5)} s`);
  return { name, ...result };
}

/** When a program failed but its step found no failure in the output, the output itself is the failure. */
function withEveryFailure(where, { code = 0, output, ...result }) {
  if (code === 0 || result.failures.length) return result;
  const printed = stripVTControlCharacters(output).trim();
  return { ...result, failures: [{ where, what: printed.slice(0, 2000) || 'nothing was found to test' }] };
}

async function touchedTests() {
  const [changed, { modules = [] }] = await Promise.all([changedFiles(), cruised]);
  // `import()` doesn't count: a change in a module that loads late doesn't touch everything that may load it.
  const importsOf = ({ dependencies }) =>
    dependencies.filter(({ dynamic }) => !dynamic).map(({ resolved }) => resolved);
  const files = testsTouchedBy(changed, new Map(modules.map((one) => [one.source, importsOf(one)])));
  const journeys = files.filter(isJourney).map((file) => file.replace(/^tests\/|\.journey\.ts$/g, ''));
  const unit = files.length - journeys.length;
  console.log(
    `${changed.length} changed files touch ${unit} of unit tests; journeys: ${journeys.join(', ') || 'none'}`,
  );
  return files;
}

/** Uses the native compiler. The older package `typescript` is there for the check of the imports. */
async function checkTypes() {
  const { code, output } = await runPackage('typescript-native/bin/tsc', ['--pretty', 'false']);
  const errors = output.matchAll(/^(.+)\((\d+),\d+\): error (.+(?:\n .+)*)/gm);
  return {
    code,
    output,
    failures: Array.from(errors, ([, file, line, what]) => ({ where: `${file}:${line}`, what })),
  };
}

async function checkStyles() {
  const args = [
    ...folders.map((folder) => `${folder}/**/*.css`),
    '--formatter',
    'unix',
    '--allow-empty-input',
    '--cache',
    '--cache-location',
    '.local/styles.cache',
  ];
  const { code, output } = await runPackage('stylelint/bin/stylelint.mjs', args);
  const errors = output.matchAll(/^(.+:\d+):\d+: (.+)/gm);
  return {
    code,
    output,
    failures: Array.from(errors, ([, place, what]) => ({ where: relative(root, place), what })),
  };
}

async function readImports() {
  const args = [...folders, '--config', 'tools/import-rules.cjs', '--output-type', 'json'];
  const { stdout, output } = await runPackage('dependency-cruiser/bin/dependency-cruise.mjs', args);
  return stdout.startsWith('{') ? JSON.parse(stdout) : { output };
}

async function checkImports() {
  const { modules, summary, output } = await cruised;
  if (!modules) return { code: 1, output, failures: [] };

  const found = new Map();
  for (const { from, to, rule, cycle } of summary.violations) {
    const circle = cycle?.map(({ name }) => name); // each module of a circle reports it
    const key = circle ? [...circle].sort().join() : from + to;
    found.set(key, { where: from, what: `imports ${circle ? circle.join(' → ') : to}: ${rule.name}` });
  }
  // If the reader of the imports skipped a kind of file, it would report no violations there.
  const read = new Set(modules.map(({ source }) => source));
  for (const file of sources()) {
    if (!read.has(file)) found.set(file, { where: file, what: 'was not read by the check of the imports' });
    if (hasOwnReader(file))
      found.set(`${file} reads`, { where: file, what: 'reads a typed amount by itself: `readAmount`' });
    if (looksOnce(file))
      found.set(`${file} looks`, { where: file, what: 'looks at a page only once: `expect.poll`' });
    if (asksForOpenBusiness(file, textOf(file)))
      found.set(`${file} asks`, {
        where: file,
        what: 'asks which business is open: whoever began the work says so',
      });
    for (const line of file.startsWith('app/src/renderer/') ? lateBusinessIn(file, textOf(file)) : [])
      found.set(`${file}:${line}`, {
        where: `${file}:${line}`,
        what: 'takes the open business after a wait, when another one may be open: `const own = qv2OfOpenBusiness()` before it',
      });
  }
  return { failures: [...found.values()] };
}

/**
 * Whether a file turns commas into points itself. "1,000" may be a thousand or one, which only `readAmount` can tell.
 * The form for coordinates may do it, since coordinates have no thousands.
 */
function hasOwnReader(file) {
  const readers = /\/words\/figures\.ts|\/kit\/fields\.tsx|\/place-form\.ts|\.test\.tsx?$/;
  const makesPoint = /\.replace(All)?\((','|\/,\/g?|\/\[[^\]]*,[^\]]*\]\/g?), ?'\.?'\)/;
  if (!file.startsWith('app/src/renderer/') || readers.test(file)) return false;
  return makesPoint.test(textOf(file));
}

/** Whether a journey checks a page only once. Pages may change a moment after a click, so use `expect.poll`. */
function looksOnce(file) {
  const once =
    /expect\((?:(?!\.to[A-Z]|=>)[^;])*await (?:(?!\.to[A-Z])[^;])*\.(count|inputValue|innerText|textContent|getAttribute|all\w+s|is[A-Z]\w+)\(/;
  return file.endsWith('.journey.ts') && once.test(textOf(file));
}

function textOf(file) {
  return readFileSync(join(root, file), 'utf8');
}

function sources() {
  return folders.flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true })
      .map((file) => join(folder, file).replaceAll('\\', '/'))
      .filter((file) => /\.[cm]?[jt]sx?$/.test(file)),
  );
}

async function runTests(project) {
  const own = ((await touched) || []).filter((file) => isJourney(file) === (project === 'journeys'));
  const files = [...words, ...own];
  if (onlyChanged && !files.length) return { tests: [], failures: [] };
  return runVitest(project, files.length ? [...files, '--passWithNoTests'] : []);
}

async function runAlone(file, titles) {
  console.log(`Once more, alone: ${file}`);
  // Titles have " > " between a suite and its test, but the pattern is compared with names that have a space.
  const exactly = (title) => title.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replaceAll(' > ', ' (> )?');
  const pattern = `^(${titles.map(exactly).join('|')})$`;
  return withEveryFailure(file, await runVitest('journeys', [file, '--testNamePattern', pattern]));
}

async function runVitest(project, more) {
  const args = ['run', '--project', project, '--reporter', './tools/test-reporter.mjs', ...more];
  let result = { tests: [], failures: [] };
  const { code, output } = await runPackage('vitest/vitest.mjs', args, {
    onMessage: (told) => (result = told),
  });
  return { code, output, ...result };
}

function runPackage(script, args, options) {
  return run(process.execPath, [join(root, 'node_modules', script), ...args], options);
}
