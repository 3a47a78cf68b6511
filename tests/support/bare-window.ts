// Measures the browser alone, with one line of text in a window. The bench compares the app with it.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { findBrowser } from '../../app/src/shell/browser/find-browser.mjs';
import type { PracticeComputer } from './practice-computer.ts';

interface BareWindow {
  /** Milliseconds from the start of the browser. */
  firstPaint: number;
  memory: number;
}

/** How many milliseconds a window stays open before its memory is read. */
export const settling = 1500;

const content = `<!doctype html><title>Bare window</title><p>Bare window</p><script>
  const tell = (list) => fetch('/' + (performance.timeOrigin + list.getEntries()[0].startTime));
  new PerformanceObserver(tell).observe({ type: 'paint', buffered: true });
</script>`;

export async function measureBareWindow({ home, env }: PracticeComputer): Promise<BareWindow> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const painted = new Promise<number>((resolve) => {
    server.on('request', ({ url = '' }: IncomingMessage, response: ServerResponse) => {
      response.setHeader('content-type', 'text/html').end(url === '/' ? content : '');
      const time = Number(url.slice(1));
      if (time) resolve(time);
    });
  });

  const started = Date.now();
  const child = spawn(
    findBrowser()!,
    [
      `--app=http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      `--user-data-dir=${join(home, 'bare-window')}`,
      '--no-first-run',
      '--no-default-browser-check',
      '--password-store=basic',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--headless=new',
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ],
    { env: { ...process.env, ...env }, stdio: 'ignore' },
  );
  const firstPaint = (await painted) - started;
  await pause(settling);
  const memory = memoryOf(child.pid!);
  child.kill();
  await once(child, 'exit');
  server.close();
  return { firstPaint, memory };
}

/** Megabytes of a process and those it has started; shared memory counts once. NaN on systems other than Linux. */
export function memoryOf(pid: number): number {
  if (process.platform !== 'linux') return NaN;
  const parents = new Map<number, number>();
  for (const name of readdirSync('/proc')) {
    const parent = /\) \S (\d+)/.exec(readProcess(name, 'stat'))?.[1];
    if (parent) parents.set(Number(name), Number(parent));
  }
  const family = [pid];
  for (const one of family) {
    for (const [child, parent] of parents) if (parent === one) family.push(child);
  }
  const kilobytes = family.map((one) =>
    Number(/^Pss:\s+(\d+)/m.exec(readProcess(one, 'smaps_rollup'))?.[1] ?? 0),
  );
  return kilobytes.reduce((sum, one) => sum + one, 0) / 1024;
}

/** Reads a file about a process; empty if the process has ended meanwhile. */
function readProcess(pid: string | number, file: string): string {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'utf8');
  } catch {
    return '';
  }
}
