// Reading a document must not slow the rest of the app down.
import type { PublishedQv2 } from '../../app/src/shared/channels.ts';
import { numbers, workbook } from '../../practice-platform/documents/office-files.ts';
import { bridgeCalls } from '../support/bridge-calls.ts';
import { median, times, type Figure } from '../support/figure.ts';
import { startPracticeApp } from '../support/practice-app.ts';

declare const qv2: PublishedQv2;

const PATH = '/api/agents/files/Large.xlsx';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    app.platform.answer(`GET ${PATH}`, { body: largeWorkbook() });
    await app.mainView();
    await bridgeCalls(app.page, { count: 500 }); // the first calls are slower, and don't count
    const idle = median(await bridgeCalls(app.page, { count: 1000 }));
    const meanwhile = await app.page.evaluate(async (path) => {
      let outcome = '';
      void qv2
        .inBusiness('default')
        .previewDoc(path)
        .then(
          (answer) => (outcome = answer.ok ? 'ok' : JSON.stringify(answer)),
          (failure) => (outcome = String(failure)),
        );
      const durations: number[] = [];
      while (!outcome) {
        const asked = performance.now();
        await qv2.appInfo();
        durations.push(performance.now() - asked);
      }
      if (outcome !== 'ok') throw new Error(outcome);
      return durations;
    }, PATH);
    const name = 'bridge round trip while a workbook of 40 MB is read';
    return [{ name, unit: 'ms', value: median(meanwhile), ...times(2, idle) }];
  } finally {
    await app.stop();
  }
}

/**
 * A workbook that takes long to read: uncompressed, and mostly shared strings, which the app has to read completely.
 */
function largeWorkbook() {
  const strings = numbers(800_000).map((order) => `<t>Order ${order + 1e6}, two rye loaves</t>`);
  const rows = numbers(20_000).map((order) => `<row><c t="s"><v>${order}</v></c></row>`);
  return workbook.file({ Orders: rows.join('') }, strings, 0);
}
