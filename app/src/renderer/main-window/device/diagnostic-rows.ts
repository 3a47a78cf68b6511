// The record in six lines. Their values are for support, and the same in every language.
import type { DiagnosticsRecord } from '../../../shared/problem-records.ts';
import type { WordKey } from '../../words/lookup.ts';

export function diagnosticRows(record: DiagnosticsRecord): [label: WordKey, value: string][] {
  const { app, device, actions, runs, control, journal } = record;
  const build = `${app.build_sha.slice(0, 12) || '?'} (${app.build_source})`;
  const shell = app.shell_version.toLowerCase().replace('/', ' ');
  return [
    ['diag_build', line(`v${app.version}`, build, `protocol ${app.protocol_version}`, shell)],
    [
      'diag_device',
      line(device.id || '—', device.revoked && 'REVOKED', `server p${device.server_protocol_version}`),
    ],
    ['diag_actions', line(actions.phase, actions.last_error, `done ${actions.actions_done}`)],
    ['diag_runs', list(runs.map(({ run_id, phase }) => `${run_id || '?'}:${phase}`))],
    ['diag_control', list(control.map(({ mode, id }) => `${mode}:${id.slice(0, 10)}`))],
    [
      'diag_journal',
      line(
        `${journal.result_pending} results`,
        `${journal.executing} executing`,
        `${journal.pending_stops} stops`,
      ),
    ],
  ];
}

const line = (...parts: (string | false)[]) => parts.filter(Boolean).join(' · ');
const list = (items: string[]) => items.join(', ') || '—';
