/** The app's present state, for support. Makes no requests, so it works without the platform. */
import { outsideSignIns } from '../connections/outside-sign-ins.ts';
import { serviceState } from '../local-actions/action-service.ts';
import { controlSessions } from '../local-actions/control/live-sessions.ts';
import { entries, pendingStops } from '../local-actions/journal.ts';
import { publicView } from '../permissions/policy-file.ts';
import { apiBase } from '../platform/address.ts';
import { followedRuns } from '../runs/followed-runs.ts';
import { buildView } from '../settings/build-identity.ts';
import { loadSessionSecret, secretStorageMode } from '../settings/session-secret.ts';
import { loadConfig } from '../settings/settings-record.ts';
import type { DiagnosticsRecord } from '../shared/records/problem.ts';
import { shell } from '../shell/index.ts';

export function diagnostics(): DiagnosticsRecord {
  const settings = loadConfig();
  return {
    app: buildView(),
    api_base: apiBase(),
    user_data: shell.app.folder('profile'),
    device: {
      id: settings.device_id ?? '',
      name: settings.device_name ?? '',
      revoked: Boolean(settings.device_revoked),
      server_protocol_version: settings.server_protocol_version ?? 0,
      connected_at: settings.connected_at ?? '',
    },
    session: { has_secret: Boolean(loadSessionSecret()), secret_storage: secretStorageMode() },
    permissions: publicView(),
    actions: serviceState(),
    control: controlSessions(),
    runs: followedRuns.active(),
    oauth: outsideSignIns.listOAuth(),
    journal: {
      claimed: entries('claimed').length,
      executing: entries('executing').length,
      result_pending: entries('result_pending').length,
      pending_stops: pendingStops().length,
    },
    generated_at: new Date().toISOString(),
  };
}
