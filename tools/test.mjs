// `npm test`: everything that can be checked, side by side, with one short summary and one exit code.
// `node tools/test.mjs unit` runs one step, `node tools/test.mjs sign-in` the tests in files so named.
import { readdirSync } from 'node:fs';
import { join, relative } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { installMissing, installPracticeDesktop } from './install.mjs';
import { root, run } from './run.mjs';

const steps = {
  types: checkTypes,
  imports: checkImports,
  styles: checkStyles,
  unit: () => runTests('unit'),
  journeys: () => runTests('journeys'),
};
const folders = ['app', 'practice-platform', 'tests', 'tools'];
const mostShown = 20;

const asked = process.argv.slice(2);
const files = asked.filter((word) => !(word in steps));
const named = asked.filter((word) => word in steps);
const chosen = named.length ? named : files.length ? ['unit', 'journeys'] : Object.keys(steps);

process.env.QV_BROWSER = await installMissing();
await installPracticeDesktop();
const results = await Promise.all(chosen.map(runStep));

const failures = results.flatMap((result) => result.failures);
for (const { where, what } of failures.slice(0, mostShown)) {
  console.log(`\n${where}\n  ${what.replaceAll('\n', '\n  ')}`);
}
if (failures.length > mostShown) console.log(`\n… and ${failures.length - mostShown} more`);

const sum = (name) => results.reduce((total, result) => total + result[name], 0);
if (files.length && !sum('passed') && !failures.length) {
  console.log(`\nNo test is in a file named like this: ${files.join(' ')}`);
  process.exit(1);
}
for (const told of results.flatMap((result) => result.told ?? [])) console.log(`\n${told}`);
const skipped = sum('skipped') ? `, ${sum('skipped')} skipped` : '';
console.log(`\n${sum('passed')} passed, ${failures.length} failed${skipped}`);
process.exit(failures.length ? 1 : 0);

/** A step tells its failures, each with its place and what was expected; a check without numbers counts as one. */
async function runStep(name) {
  const started = Date.now();
  const { code, output, failures, ...numbers } = await steps[name]();
  if (code && !failures.length) {
    const printed = stripVTControlCharacters(output).trim();
    failures.push({ where: name, what: printed.slice(0, 2000) || 'nothing was found to test' });
  }
  const seconds = ((Date.now() - started) / 1000).toFixed(1);
  const outcome = failures.length ? `${failures.length} failed` : 'ok';
  console.log(`${name.padEnd(10)}${outcome.padEnd(12)}${seconds.padStart(5)} s`);
  return { passed: failures.length ? 0 : 1, skipped: 0, ...numbers, failures };
}

async function checkTypes() {
  const { code, output } = await runPackage('typescript/bin/tsc', ['--pretty', 'false']);
  const errors = output.matchAll(/^(.+)\((\d+),\d+\): error (.+(?:\n .+)*)/gm);
  return {
    code,
    output,
    failures: Array.from(errors, ([, file, line, what]) => ({ where: `${file}:${line}`, what })),
  };
}

async function checkStyles() {
  const args = ['**/*.css', '--formatter', 'unix', '--allow-empty-input'];
  const { code, output } = await runPackage('stylelint/bin/stylelint.mjs', args);
  const errors = output.matchAll(/^(.+:\d+):\d+: (.+)/gm);
  return {
    code,
    output,
    failures: Array.from(errors, ([, place, what]) => ({ where: relative(root, place), what })),
  };
}

async function checkImports() {
  const args = [...folders, '--config', 'tools/import-rules.cjs', '--output-type', 'json'];
  const { stdout, output } = await runPackage('dependency-cruiser/bin/dependency-cruise.mjs', args);
  if (!stdout.startsWith('{')) return { code: 1, output, failures: [] };
  const { modules, summary } = JSON.parse(stdout);

  const found = new Map();
  for (const { from, to, rule, cycle } of summary.violations) {
    const circle = cycle?.map(({ name }) => name); // each of its modules reports it
    const key = circle ? [...circle].sort().join() : from + to;
    found.set(key, { where: from, what: `imports ${circle ? circle.join(' → ') : to}: ${rule.name}` });
  }
  // A reader that skips a kind of file would report no violation at all.
  const read = new Set(modules.map(({ source }) => source));
  for (const file of sources()) {
    if (!read.has(file)) found.set(file, { where: file, what: 'was not read by the check of the imports' });
  }
  return { failures: [...found.values()] };
}

function sources() {
  return folders.flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true })
      .map((file) => join(folder, file).replaceAll('\\', '/'))
      .filter((file) => /\.[cm]?[jt]s$/.test(file)),
  );
}

async function runTests(project) {
  const args = ['run', '--project', project, '--reporter', './tools/test-reporter.mjs', ...files];
  if (files.length) args.push('--passWithNoTests');
  let numbers = { passed: 0, failures: [] };
  const { code, output } = await runPackage('vitest/vitest.mjs', args, {
    onMessage: (told) => (numbers = told),
  });
  return { code, output, ...numbers };
}

function runPackage(script, args, options) {
  return run(process.execPath, [join(root, 'node_modules', script), ...args], options);
}
