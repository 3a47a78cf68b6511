// For the tests of this folder: a small HTTP server in place of the platform, and a new profile that uses it.
import { mkdtempSync } from 'node:fs';
import { createServer, type IncomingMessage, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { onTestFinished } from 'vitest';
import { openSessionSecret, saveSessionSecret } from '../settings/session-secret.ts';
import { openSettings, saveConfig } from '../settings/settings-record.ts';
import { openPlatformClient } from './request.ts';

export async function startServer(answer: RequestListener) {
  const server = createServer(answer);
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

export async function startPlatform(answer: RequestListener) {
  const address = await startServer(answer);
  const profile = mkdtempSync(join(tmpdir(), 'platform-'));
  openSettings(profile);
  openSessionSecret(profile, { available: () => false, encrypt: Buffer.from, decrypt: String });
  saveSessionSecret('s3cret');
  saveConfig({ api_base: `${address}/` });
  openPlatformClient();
  return address;
}

export async function received(request: IncomingMessage) {
  const { method, url, headers } = request;
  return { method, url, headers, body: await text(request) };
}
