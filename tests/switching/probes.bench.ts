// How long a capture takes to press the controls of a captured page, beyond the necessary waits.
import { startOldApplication } from '../../practice-platform/old-app/application.ts';
import { loadCore } from '../../app/src/switching/crawler-core.ts';
import { buildFolder } from '../support/build-folder.ts';
import { median, times, type Figure } from '../support/figure.ts';
import { startPracticeApp } from '../support/practice-app.ts';
import { until } from '../support/until.ts';
import { enter, openPanel, start } from './capture.ts';

const CLICKS = 20;
/** The necessary waits after a click: for its effect, for three checks, for late answers, and a short pause. */
const WAITS_MS = 600 + 3 * 350 + 400 + 150;

export async function measure(): Promise<Figure[]> {
  const old = await startOldApplication();
  const app = await startPracticeApp();
  try {
    await app.mainView();
    await openPanel(app);
    const { bar, source } = await enter(app, `${old.address}/returned?then=/order-desk/idle`);
    await source.getByText('Note 1', { exact: true }).waitFor();
    const { page } = await loadCore(buildFolder);
    // evaluated by Playwright, since the page's content security policy forbids making code from text
    const spent = (text: string) =>
      source.evaluate<number>(
        `(() => { const run = ${text}; const began = performance.now(); run(); return performance.now() - began; })()`,
      );
    await source.evaluate(() => {
      const rows = '<div class="row"><b>Honey</b> <a href="/x">4</a></div>'.repeat(3334);
      document.body.innerHTML = `<main>${rows}</main>`;
    });
    const all: [number, number][] = [];
    for (let at = 0; at < 5; at++)
      all.push([await spent(String(page.swFingerprint)), await spent(String(page.swCollectPage))]);
    const [fingerprint, record] = [0, 1].map((at) => median(all.map((one) => one[at]!))) as [number, number];
    await source.evaluate(() => location.reload());
    await source.getByText('Note 1', { exact: true }).waitFor();

    await start(bar);
    const explored = app.page.locator('.sw-figures strong').nth(2);
    const reach = async (count: number) => {
      await until(`${count} clicks`, async () => Number(await explored.innerText()) >= count, 180_000);
      return Date.now();
    };
    const began = await reach(1);
    const clicks = (await reach(1 + CLICKS)) - began;
    return [
      {
        name: 'fingerprint of a page of 10,000 elements',
        unit: 'ms',
        value: fingerprint,
        ...times(0.5, record),
      },
      { name: '20 clicks that change nothing', unit: 'ms', value: clicks, ...times(1.2, CLICKS * WAITS_MS) },
    ];
  } finally {
    await app.stop();
    await old.stop();
  }
}
