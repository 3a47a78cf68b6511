// Draws the card with the capture's progress on the captured page, and hides the card while pictures are taken.
import type { Crawl } from './crawl-record.ts';
import { page, type PageCalls } from './page-calls.ts';

export type Readout = ReturnType<typeof makeReadout>;

export function makeReadout(
  crawl: Crawl,
  { exec }: PageCalls,
  state: { isAttached(): boolean; etaSeconds(): number },
) {
  let hidden = 0;
  const isOn = () => crawl.record?.settings.hud === true;

  return {
    /** Draws the card with the progress. A failure doesn't matter, since the card is soon drawn again. */
    async paintHud() {
      const { record } = crawl;
      if (!record || !isOn() || !record.tabId || hidden) return;
      const { stats, queue, settings, current, origin, activity } = record;
      const screens = stats.screens ?? 0;
      const all = screens + queue.length;
      const total = (settings.maxScreens > 0 ? Math.min(settings.maxScreens, all) : all) || 1;
      const seconds = state.etaSeconds();
      await exec(page.swHud, [
        {
          screens,
          queued: queue.length,
          overlays: stats.overlays ?? 0,
          network: stats.network ?? 0,
          blocked: stats.writesBlocked ?? 0,
          sealed: state.isAttached(),
          percent: Math.round((screens / total) * 100),
          eta: seconds > 0 ? `~${Math.max(1, Math.round(seconds / 60))} דק'` : '',
          current: current.replace(origin, '') || '/',
          log: activity.slice(-3).map(({ kind, text }) => ({ text, warn: /^(?:blocked|warn)$/.test(kind) })),
        },
      ]).catch(() => {});
    },
    /** Hides the card with the progress while it would disturb a step, such as taking a picture. */
    async withHudHidden<Result>(step: () => Promise<Result>): Promise<Result> {
      if (!isOn()) return step();
      hidden++;
      await exec(page.swHudVisible, [false]).catch(() => {});
      try {
        return await step();
      } finally {
        await exec(page.swHudVisible, [true]).catch(() => {});
        hidden--;
      }
    },
    remove: () => exec(page.swHud, [{ hidden: true }]).catch(() => {}),
  };
}
