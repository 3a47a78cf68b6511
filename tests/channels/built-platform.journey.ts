// Tests the built practice platform, which `npm start` runs. All other journeys, which are tests through the running
// app, run it from its sources.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

test('the built practice platform starts', async () => {
  const server = spawn(process.execPath, [join('.local', 'build', 'practice-platform.mjs'), '--port', '0']);
  onTestFinished(() => void server.kill());
  let said = '';
  for (const stream of [server.stdout, server.stderr]) stream.on('data', (text) => (said += text));
  await expect.poll(() => said, { timeout: 45_000 }).toMatch(/^Practice platform: http:/);
});
