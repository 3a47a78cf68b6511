// How long an agent that controls a browser waits for a snapshot of the page.
import { orderSite } from '../../practice-platform/pages/order-site.ts';
import { median, times, type Figure } from '../support/figure.ts';
import { startPracticeApp } from '../support/practice-app.ts';

const PAUSE = { wait: 1200, snapshot: 300 };

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  const { platform, qv2, context } = app;
  const session_id = 'bench';

  async function ask(kind: string, fields = {}) {
    const { status, error } = await platform.queueAction({ kind, payload: { session_id, ...fields } })
      .outcome;
    if (status !== 'completed') throw new Error(`${kind} came back as ${status}: ${error}`);
  }
  async function timeOf(run: () => Promise<unknown>) {
    const spans: number[] = [];
    for (let round = 0; round < 12; round++) {
      const start = performance.now();
      await run();
      spans.push(performance.now() - start);
    }
    return median(spans.slice(2));
  }
  const stepTime = async (op: keyof typeof PAUSE) =>
    (await timeOf(() => ask('control_step', { op }))) - PAUSE[op];

  try {
    await app.mainView();
    await qv2.permissionsSetMode('bypass');
    await ask('control_session');
    await ask('control_step', { op: 'navigate', url: `${platform.address}${orderSite.path}/terms` });
    const driven = context.pages().find((page) => page.url().includes(orderSite.path))!;
    const session = await context.newCDPSession(driven);
    const picture = await timeOf(() => session.send('Page.captureScreenshot'));
    const wayThere = await stepTime('wait'); // the time to the platform and back
    const value = (await stepTime('snapshot')) - wayThere;
    return [{ name: 'browser snapshot of a control session', unit: 'ms', value, ...times(3, picture) }];
  } finally {
    await app.stop();
  }
}
