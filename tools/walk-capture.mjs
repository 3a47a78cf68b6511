// Captures a whole application with the settings that an owner gets, and says what it took and whether anything changed.
// It takes an hour or more, so no test runs it.
//
//   node tools/walk-capture.mjs                the practice application
//   node tools/walk-capture.mjs http://127.0.0.1:8000/admin/ --user admin --password … --file db.sqlite3
import { parseArgs } from 'node:util';
import { installMissing } from './install.mjs';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    user: { type: 'string' },
    password: { type: 'string' },
    file: { type: 'string' },
    settings: { type: 'string' },
  },
});
process.env.QV_BROWSER = await installMissing();
await import('./typescript.mjs');
const { build } = await import('./build.mjs');
const { walk } = await import('../tests/switching/walk.ts');
await build();
process.exit((await walk({ address: positionals[0], ...values })) ? 0 : 1);
