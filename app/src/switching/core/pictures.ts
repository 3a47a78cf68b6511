// Takes pictures of a screen, and checks that the screen didn't change meanwhile.
import { messageOf } from '../../shared/error-mark.ts';
import { endsScreen, type Crawl } from './crawl-record.ts';
import type { CaptureHost } from './host.ts';
import type { NetworkEvidence } from './network-evidence.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { Readout } from './readout.ts';
import type { Report } from './report.ts';
import type { Seal } from './seal.ts';
import type { Settling } from './settling.ts';

export type Pictures = ReturnType<typeof makePictures>;

export function makePictures(
  crawl: Crawl,
  host: CaptureHost,
  report: Report,
  { exec, execAllFrames, coverSecrets }: PageCalls,
  network: NetworkEvidence,
  seal: Seal,
  { settle, isMoving }: Settling,
  { withHudHidden }: Readout,
) {
  /** Takes a picture of the visible part of the page. */
  async function viewport(): Promise<string> {
    if (seal.isAttached()) {
      try {
        const { data } = await seal.command('Page.captureScreenshot', { format: 'jpeg', quality: 80 });
        if (data) return `data:image/jpeg;base64,${String(data)}`;
      } catch (failure) {
        report.say('warn', `צילום דרך הדיבאגר נכשל: ${messageOf(failure).slice(0, 60)}`);
      }
    }
    try {
      const picture = await host.tabs.captureVisibleTab(crawl.now.windowId ?? '', {
        format: 'jpeg',
        quality: 80,
      });
      if (!picture) report.say('warn', 'צילום המסך חזר ריק');
      return picture;
    } catch (failure) {
      report.say('warn', `צילום מסך נכשל: ${messageOf(failure).slice(0, 80)}`);
      return '';
    }
  }

  /**
   * Takes a picture of the whole page in parts: in a picture taller than the window, the browser would repeat the top.
   */
  async function fullPage(): Promise<string> {
    try {
      const size = await exec(page.swScrollInfo);
      if (!size) return '';
      const total = Math.min(size.docH, crawl.now.settings.fullPageMaxHeight);
      const parts: { picture: string; y: number }[] = [];
      for (let y = 0; ; y += size.h) {
        await exec(page.swScrollTo, [y]);
        await settle();
        if (y) await coverSecrets(); // scrolling may show new secrets, since some lists draw only the visible rows
        const picture = await host.tabs.captureVisibleTab(crawl.now.windowId ?? '', {
          format: 'jpeg',
          quality: 75,
        });
        const reached = (await exec(page.swScrollInfo))?.y ?? y;
        parts.push({ picture, y: Math.round(reached * size.dpr) });
        if (reached + size.h >= total || reached < y) break;
      }
      if (parts.length === 1) return parts[0]!.picture;
      return await host.joinPictures(parts, Math.min(16_000, Math.round(total * size.dpr)));
    } catch (failure) {
      if (endsScreen(failure)) throw failure;
      report.warn('fullpage_capture_failed');
      return '';
    } finally {
      await exec(page.swScrollTo, [0]).catch(() => {});
    }
  }

  async function look() {
    const sample = await exec(page.swPageReadiness).catch(() => null);
    const hooks = seal.isAttached()
      ? []
      : await execAllFrames(page.swNetworkReadiness, [], 'MAIN').catch(() => []);
    return { sample, version: network.version, hooks: JSON.stringify(hooks) };
  }

  /** Stops covering new secrets. False if a new document has loaded meanwhile, whose secrets may be in the picture. */
  async function endCover(): Promise<boolean> {
    const frames = await execAllFrames(page.swKeepCovered, [false]).catch(() => []);
    return frames.length > 0 && frames.every(({ result }) => result === true);
  }

  async function stable(fullpage: boolean) {
    for (let attempts = 1; attempts <= 3; attempts++) {
      await settle();
      const hasSecrets = await coverSecrets();
      const before = await look();
      if (isMoving()) await execAllFrames(page.swKeepCovered, [true]);
      const data = await withHudHidden(fullpage ? fullPage : viewport);
      const wasKept = await endCover();
      const captured_at = Date.now();
      if (!data) return { data: '', quality: { status: 'missing', attempts, captured_at } };
      const after = await look();
      const [first, second] = [before.sample, after.sample];
      const hasSameContent = first !== null && first.signature === second?.signature;
      const hasSameLayout = first?.layout_signature === second?.layout_signature;
      const isQuiet = before.version === after.version && before.hooks === after.hooks;
      // for a picture of the whole page, the page is scrolled and may load more, so its layout may change and requests
      // may start
      const stood = hasSameContent && (fullpage || (hasSameLayout && isQuiet));
      // the picture of a page that never settles is accepted too, unless a new document may have shown secrets in it
      const mayMove = isMoving() && (wasKept || (!hasSecrets && !(await coverSecrets())));
      if (second && !second.blank && (mayMove || (stood && !second.loading))) {
        return {
          data,
          quality: {
            status: mayMove ? 'moving' : 'settled',
            attempts,
            captured_at,
            signature: second.signature,
            layout_signature: second.layout_signature,
            layout_reflow_during_fullpage: fullpage && !hasSameLayout,
            network_version: after.version,
          },
        };
      }
      const cause = !hasSameContent
        ? 'layout'
        : before.version !== after.version
          ? 'network'
          : second?.loading
            ? 'loading'
            : 'fallback_network';
      report.warn('visual_changed_during_capture');
      report.warn(`visual_race:${fullpage ? 'fullpage' : 'viewport'}:${cause}`);
    }
    throw new Error('source_visual_unstable');
  }

  return { viewport, fullPage, stable };
}
