// Explores a captured screen, and then the frame with its real content, if it has one: reads all rows of the lists,
// then clicks the controls.
import { endsScreen, type Crawl, type CrawlItem } from './crawl-record.ts';
import type { GridHarvest } from './grid-harvest.ts';
import type { Probing } from './probing.ts';
import type { CapturedScreen } from './screen-capture.ts';

export function makeExploration(crawl: Crawl, { harvestRows }: GridHarvest, { probeScreen }: Probing) {
  return async function explore(screen: CapturedScreen, item: CrawlItem) {
    const documents = screen.content ? [null, screen.content] : [null];
    for (const frame of documents) {
      await harvestRows(screen, item, frame).catch((failure: unknown) => {
        if (endsScreen(failure)) throw failure;
        crawl.count('errors');
        crawl.fail(failure, `grid harvest${frame ? ' (frame)' : ''}: `, 140);
      });
    }
    if (!crawl.now.settings.probe) return;
    for (const frame of documents) if (!screen.isUnsafeToProbe) await probeScreen(screen, item, frame);
  };
}
