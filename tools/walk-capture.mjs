// Captures a whole application with the settings that an owner gets. Reports how long that took, which pages were seen
// and missed, whether the application's data changed, and whether a secret was sent. It takes up to an hour, so no test
// runs it.
//
//   node tools/walk-capture.mjs                     the practice application
//   node tools/walk-capture.mjs wordpress           another, from the system's packages or npm: also request-tracker,
//                                                   wiki, project-tracker, back-office, data-editor and guest-house,
//                                                   which can't be captured and has to say so
//   node tools/walk-capture.mjs http://127.0.0.1:8000/admin/ --user admin --password … --file db.sqlite3
//
// All that was sent is then in `.local/walks`: records, markup and pictures, to be looked at.
//
// `--secrets one,two` also searches all that is sent for these texts. `--from /orders` starts at that page;
// `--settings '{"maxScreens":20}'` ends the capture sooner; `--minutes 20` breaks it off after 20 minutes and reports.
import { parseArgs } from 'node:util';
import { installFromSystem, installMissing, installModules } from './install.mjs';
import { run } from './run.mjs';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    user: { type: 'string' },
    password: { type: 'string' },
    file: { type: 'string' },
    secrets: { type: 'string' },
    from: { type: 'string' },
    settings: { type: 'string' },
    minutes: { type: 'string' },
  },
});
for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => process.exit(1)); // ends the child processes too
process.env.QV_BROWSER = await installMissing();
await import('./typescript.mjs');
const { build } = await import('./build.mjs');
const { walk } = await import('../tests/switching/walk.ts');
const { applications } = await import('../tests/switching/applications/index.ts');
const [name] = positionals;
let modules;
if (name && !/^https?:/.test(name)) {
  if (!applications[name])
    throw new Error(`Unknown application. There are: ${Object.keys(applications).join(', ')}`);
  const application = applications[name];
  const { packages } = application;
  if ((await run('dpkg', ['--status', ...packages])).code !== 0)
    await installFromSystem(['--no-install-recommends', ...packages], `${name} can’t be installed.`);
  if (application.modules) modules = await installModules(name, application.modules);
}
await build();
process.exit((await walk({ name, modules, ...values })) ? 0 : 1);
