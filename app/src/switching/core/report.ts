// The crawl's log, warnings, present step and remaining time, for the panel “Rebuild an app” and the platform.
import type { Crawl, CrawlRecord } from './crawl-record.ts';

export type Report = ReturnType<typeof makeReport>;
export type CrawlStatus = ReturnType<Report['statusOf']>;

export function makeReport(
  crawl: Crawl,
  state: { isAttached(): boolean; isSealed(): boolean; heard(): void },
) {
  function say(kind: string, line: string, detail = '') {
    const { record } = crawl;
    if (!record) return;
    const text = line.slice(0, 160);
    const last = record.activity.at(-1);
    if (last && last.kind === kind && last.text === text) {
      last.n = (last.n ?? 1) + 1;
      last.at = Date.now();
    } else record.activity.push({ at: Date.now(), kind, text, detail: detail.slice(0, 200) });
    record.activity.splice(0, record.activity.length - 60);
    state.heard();
  }

  function etaSeconds(): number {
    const { record } = crawl;
    const screens = record?.stats.screens ?? 0;
    if (!record?.started_at || !screens) return 0;
    const { maxScreens } = record.settings;
    const left =
      maxScreens > 0 ? Math.min(record.queue.length, Math.max(0, maxScreens - screens)) : record.queue.length;
    return Math.round(((Date.now() - record.started_at) / 1000 / screens) * left);
  }

  const statusOf = (record: CrawlRecord) => {
    const { stats } = record;
    return {
      active: true as const,
      status: record.status as string,
      capture_id: record.captureId,
      origin: record.origin,
      started_at: record.started_at,
      queued: record.queue.length,
      captured: stats.screens ?? 0,
      probes: stats.probes ?? 0,
      overlays: stats.overlays ?? 0,
      network: stats.network ?? 0,
      assets: stats.assets ?? 0,
      bytes: stats.bytes ?? 0,
      current: record.current,
      errors: stats.errors ?? 0,
      last_error: crawl.lastError,
      settings: record.settings,
      debugger: state.isAttached(),
      pause_reason: record.pause_reason ?? '',
      sealed: state.isSealed(),
      clicks_blocked: stats.clicksSkipped ?? 0,
      writes_blocked: stats.writesBlocked ?? 0,
      skipped: stats.skipped ?? 0,
      warnings: record.warnings,
      readiness: record.readiness ?? null,
      visited_urls: Object.keys(record.visited),
      remaining_urls: record.queue.map(({ url }) => url),
      audit: record.audit,
      redirects: record.redirects ?? {},
      network_unconfirmed: stats.networkUnconfirmed ?? 0,
      phase: record.phase,
      phase_detail: record.phaseDetail,
      activity: record.activity.slice(-24),
      eta_seconds: etaSeconds(),
    };
  };

  return {
    say,
    warn(text: string) {
      const { record } = crawl;
      if (!record) return;
      record.warnings[text] = (record.warnings[text] ?? 0) + 1;
      say('warn', text);
    },
    phase(name: string, detail = '') {
      if (!crawl.record) return;
      crawl.record.phase = name;
      crawl.record.phaseDetail = detail.slice(0, 200);
    },
    statusOf,
    status: () => (crawl.record ? statusOf(crawl.record) : { active: false as const }),
    /** The figures that the platform gets with every change of the capture's status. */
    captureStats() {
      const { stats, warnings, runs, queue, visited, advice, audit, redirects = {} } = crawl.now;
      return {
        ...stats,
        sealed: (stats.sealVerified ?? 0) > 0 && !stats.sealFailures,
        warnings,
        runs: runs.length,
        run_trail: runs.slice(-10),
        queue_left: queue.length,
        visited: Object.keys(visited).length,
        advice,
        audit,
        redirects,
      };
    },
    etaSeconds,
  };
}
