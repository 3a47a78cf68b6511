// Uploads the captured application's screens to the platform. No other module uploads any.
import { messageOf } from '../../shared/error-mark.ts';
import {
  isPassing,
  NO_ANSWER,
  type CaptureClient,
  type PlatformFailure,
  type ScreenAnswer,
  type ScreenFiles,
} from './client.ts';
import type { Crawl } from './crawl-record.ts';
import type { Report } from './report.ts';
import { slimMeta, type ScreenMeta } from './screen-meta.ts';

const tooLarge = [413, 422];

export type ScreenUpload = ReturnType<typeof makeScreenUpload>;

export function makeScreenUpload(crawl: Crawl, client: Pick<CaptureClient, 'uploadScreen'>, report: Report) {
  /** Whether the last screen was refused for its size, even without its least important parts. */
  let isTooLarge = false;

  /** Uploads a screen. A screen that is too large is sent again without its least important parts. */
  async function uploadScreenSafe(
    meta: ScreenMeta,
    files: ScreenFiles,
    what: string,
  ): Promise<ScreenAnswer | undefined> {
    const upload = (given: object) => client.uploadScreen(crawl.now.captureId, given, files);
    isTooLarge = false;
    try {
      return await upload(meta).catch(async (failure: PlatformFailure) => {
        if (!tooLarge.includes(failure.status ?? 0)) throw failure;
        const answer = await upload(slimMeta(meta));
        report.say('warn', `המטא־דאטה של מסך קוצץ כדי להיכנס למגבלת השרת (${what})`);
        return answer;
      });
    } catch (failure) {
      // the capture was paused, so the screen's page is captured again later
      if (!crawl.isRunning()) throw new Error('capture_interrupted', { cause: failure });
      const { status } = failure as PlatformFailure;
      isTooLarge = tooLarge.includes(status ?? 0);
      crawl.count('errors');
      crawl.fail(isPassing(status) ? NO_ANSWER : failure, `${what} upload: `, 160);
      report.say('warn', `העלאת מסך נכשלה (${what}): ${messageOf(failure).slice(0, 70)}`);
      return undefined;
    }
  }

  return { uploadScreenSafe, wasTooLarge: () => isTooLarge };
}
