// All temporary files of a test run are in one folder, which is deleted when the run ends, fails or is stopped.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export function setup() {
  // a short name, because the system limits the length of a socket's path
  const folder = mkdtempSync(join(tmpdir(), 'qv-'));
  // read by `tmpdir()` in the tests and in all programs that they start
  process.env[process.platform === 'win32' ? 'TEMP' : 'TMPDIR'] = folder;
  process.once('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
}
