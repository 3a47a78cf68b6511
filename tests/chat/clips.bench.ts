// How much memory videos still take after the owner has left the conversation in which they played.
import { setTimeout as pause } from 'node:timers/promises';
import { times, type Figure } from '../support/figure.ts';
import { startPracticeApp, type PracticeApp } from '../support/practice-app.ts';
import { openWritten } from '../support/written-conversation.ts';

export async function measure(): Promise<Figure[]> {
  const app = await startPracticeApp();
  try {
    await app.page.evaluate(noteBlobs);
    // the first video makes the browser set up its players, which doesn't count
    await playAndLeave(app, ['/api/uploads/first.webm']);
    const before = await pageMemory(app);
    await playAndLeave(
      app,
      Array.from({ length: 20 }, (_, at) => `/api/uploads/${at}/10mib.webm`),
    );
    const value = await pageMemory(app);
    return [{ name: 'page memory after 20 clips of 10 MB', unit: 'MB', value, ...times(1.2, before) }];
  } finally {
    await app.stop();
  }
}

async function playAndLeave(app: PracticeApp, clips: string[]) {
  await openWritten(app, clips);
  for (const holder of await app.page.locator('.md-media').all()) {
    await holder.evaluate((one) => one.scrollIntoView());
    await holder.locator('video').evaluate((video: HTMLVideoElement) => video.play());
  }
  await app.page.locator('#agent-list [data-agent="agent-ben"]').click();
  await app.page.locator('.md-media').first().waitFor({ state: 'detached' });
}

/** The page's script objects and nodes, and the bytes of the buffers, long texts and blobs that it still holds. */
async function pageMemory({ context, page }: PracticeApp) {
  const tools = await context.newCDPSession(page);
  for (let round = 0; round < 3; round++) {
    await pause(500);
    await tools.send('HeapProfiler.collectGarbage');
  }
  const { usedSize, embedderHeapUsedSize, backingStorageSize } = await tools.send('Runtime.getHeapUsage');
  const blobs = await page.evaluate(() =>
    [...Reflect.get(window, 'heldBlobs').values()].reduce((sum, size) => sum + size, 0),
  );
  return (usedSize + embedderHeapUsedSize + backingStorageSize + blobs) / 1e6;
}

/** Blobs lie outside the page's heap, so this notes the size of each while an object URL refers to it. */
function noteBlobs() {
  const heldBlobs = new Map<string, number>();
  const { createObjectURL, revokeObjectURL } = URL;
  URL.createObjectURL = (blob: Blob) => {
    const address = createObjectURL(blob);
    heldBlobs.set(address, blob.size);
    return address;
  };
  URL.revokeObjectURL = (address) => {
    heldBlobs.delete(address);
    revokeObjectURL(address);
  };
  Object.assign(window, { heldBlobs });
}
