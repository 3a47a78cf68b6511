// How much time and memory the screens' requests to the platform take, compared with the same requests made by Node
// itself.
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import type { Page } from 'playwright-core';
import type { PublishedQv2 } from '../../app/src/shared/channels.ts';
import { bridgeCalls } from '../support/bridge-calls.ts';
import { median, times, type Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';

declare const qv2: PublishedQv2;

const MIB = 1024 * 1024;
const PATH = '/api/contracts/bench';

export async function measure(): Promise<Figure[]> {
  // The practice platform takes longer to read a form than the app to send it, which would hide the app's own time.
  const sink = createServer((request, response) => request.resume().on('end', () => response.end('{}')));
  await once(sink.listen(0, '127.0.0.1'), 'listening');
  const api_base = `http://127.0.0.1:${(sink.address() as AddressInfo).port}`;
  const app = await startPracticeApp();
  try {
    await app.mainView();
    app.computer.changeSettings({ api_base });
    // memory is measured first, since data left over from the other transfers would raise the level it starts from
    const figures = [
      await memoryWhileSending(app),
      await smallCall(app.page, api_base),
      await upload(app.page, api_base),
    ];
    app.computer.changeSettings({ api_base: app.platform.address });
    return [...figures, await besideClip(app.page)];
  } finally {
    await app.stop();
    sink.close();
  }
}

async function memoryWhileSending({ page, process }: PracticeApp): Promise<Figure> {
  const mebibytes = (field: string) =>
    Number(new RegExp(`${field}:\\s*(\\d+)`).exec(readFileSync(`/proc/${process.pid}/status`, 'utf8'))?.[1]) /
    1024;
  writeFileSync(`/proc/${process.pid}/clear_refs`, '5'); // resets the highest memory use
  const before = mebibytes('VmRSS');
  await page.evaluate(
    async ({ path, size }) => {
      const data = new Uint8Array(size).fill(65);
      await qv2.webScreenFetch({ method: 'POST', path, body: { form: [['file', { data }]] } });
    },
    { path: PATH, size: 200 * MIB },
  );
  const value = mebibytes('VmHWM') - before;
  return { name: 'main process while 200 MiB go up', unit: 'MiB', value, ...times(3, 200) };
}

async function smallCall(page: Page, platform: string): Promise<Figure> {
  const count = 1000;
  const bridge = median(await bridgeCalls(page, { count }));
  const byNode = await medianTime(count, async () => (await fetch(platform + PATH)).json());
  const durations = await page.evaluate(
    async ({ path, count }) => {
      const calls = qv2.inBusiness('default');
      const durations: number[] = [];
      for (let call = 0; call < count; call++) {
        const asked = performance.now();
        await calls.screen.api('GET', path);
        durations.push(performance.now() - asked);
      }
      return durations;
    },
    { path: PATH, count },
  );
  const mark = { atMost: byNode + bridge + 1 };
  return { name: 'a small screen.api call', unit: 'ms', value: median(durations), beside: byNode, mark };
}

async function upload(page: Page, platform: string): Promise<Figure> {
  const size = 60 * MIB;
  const bytes = new Uint8Array(size).fill(65);
  const byNode = await medianTime(3, async () => {
    const body = new FormData();
    body.append('file', new Blob([bytes]), 'file');
    await (await fetch(platform + PATH, { method: 'POST', body })).json();
  });
  const inPage = await page.evaluateHandle((size) => new Uint8Array(size).fill(65), size);
  const value = await medianTime(3, () =>
    inPage.evaluate((bytes, path) => qv2.inBusiness('default').create.upload(path, { bytes }), PATH),
  );
  return { name: '60 MiB up through create.upload', unit: 'ms', value, ...times(4, byNode) };
}

/** How long other calls wait while the largest video arrives, as a text of 90 million characters. */
async function besideClip(page: Page): Promise<Figure> {
  const value = await page.evaluate(async () => {
    let status = '';
    void qv2
      .inBusiness('default')
      .mediaFetch('/api/uploads/64mib.mp4')
      .then((clip) => (status = clip.status));
    let longest = 0;
    while (!status) {
      const asked = performance.now();
      await qv2.create.base();
      longest = Math.max(longest, performance.now() - asked);
    }
    if (status !== 'ok') throw new Error(status);
    return longest;
  });
  return { name: 'longest call while a 64 MiB clip arrives', unit: 'ms', value, mark: { atMost: 1000 } };
}

async function medianTime(count: number, work: () => Promise<unknown>) {
  const durations: number[] = [];
  for (let time = 0; time < count; time++) {
    const started = performance.now();
    await work();
    durations.push(performance.now() - started);
  }
  return median(durations);
}
