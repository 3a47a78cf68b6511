// The exploration of one document of a captured screen, and how the screen is restored afterwards.
import type { CrawlItem } from './crawl-record.ts';
import type { CapturedScreen } from './screen-capture.ts';
import type { ContentFrame } from './content-frame.ts';
import type { Settling } from './settling.ts';

export interface Pass {
  screen: CapturedScreen;
  item: CrawlItem;
  /** The frame with the page's real content, if that is the explored document; null for the page itself. */
  frame: ContentFrame | null;
  /** The present number of the frame, which changes when the document around the frame is loaded again. */
  frameId: number | undefined;
}

export const beginPass = (screen: CapturedScreen, item: CrawlItem, frame: ContentFrame | null): Pass => ({
  ...{ screen, item, frame },
  frameId: frame?.frameId,
});

/** The record of the explored document. */
export const recordOf = ({ screen, frame }: Pass) => (frame ? frame.meta : screen.meta);

/** Restores the screen. False if its controls can't be found by their numbers any more. */
export async function bringBack(pass: Pass, { restoreScreen }: Settling): Promise<boolean> {
  const { screen, item, frame } = pass;
  const inFrame = frame?.meta?.interactive.length ?? 0;
  const { ok, frameId } = await restoreScreen(item, frame, screen.meta.interactive.length, inFrame);
  pass.frameId = frameId ?? pass.frameId;
  return ok;
}
