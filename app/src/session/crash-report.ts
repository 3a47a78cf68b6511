/** Sends the crash log to the platform. Only at the owner's request. */
import { release } from 'node:os';
import { listCrashes } from '../foundation/crash-log.ts';
import { api, type PlatformError } from '../platform/client.ts';
import { buildView } from '../settings/build-identity.ts';
import { currentLang } from '../settings/main-words.ts';
import { loadSessionSecret } from '../settings/session-secret.ts';
import { loadConfig } from '../settings/settings-record.ts';
import { cut } from '../shared/cut.ts';
import type { CrashReportOutcome } from '../shared/records/problem.ts';
import { updateStatus } from '../updates/update-status.ts';

const REPORT_ENTRIES = 20;

/** Sends the latest crashes. Never throws: failures are part of the result. */
export function sendCrashReport(note?: string): Promise<CrashReportOutcome> {
  return send(note).catch(({ status, message }: PlatformError) => ({
    ok: false,
    reason: status === 404 ? 'server_too_old' : 'failed',
    detail: cut(message, 160),
  }));
}

async function send(note?: string): Promise<CrashReportOutcome> {
  const entries = listCrashes(REPORT_ENTRIES);
  if (!entries.length) return { ok: false, reason: 'nothing_to_send' };
  if (!loadSessionSecret()) return { ok: false, reason: 'not_connected' };
  const report = { device_id: loadConfig().device_id ?? '', app: aboutApp(), entries, note: cut(note, 1000) };
  const taken = await api<{ id: string; entries: number }>('POST', '/api/desktop/crash-reports', report);
  return { ok: true, id: taken.id, entries: taken.entries };
}

function aboutApp() {
  const { version, build_sha, platform, arch, shell_version } = buildView();
  const { running_source, loader_version } = updateStatus();
  return {
    version,
    build_sha: build_sha.slice(0, 12),
    platform,
    arch,
    shell_version,
    os_release: release(),
    locale: currentLang(),
    running_source,
    loader_version: String(loader_version),
  };
}
