// Sums up the diagnostics in six lines. The values are for support and the same in every language.
import type { DiagnosticsRecord } from '../../../../shared/records/problem.ts';
import { joined } from '../../../words/figures.ts';
import type { WordKey } from '../../../words/lookup.ts';

export function diagnosticRows(record: DiagnosticsRecord): [label: WordKey, value: string][] {
  const { app, device, actions, runs, control, journal } = record;
  const build = `${app.build_sha.slice(0, 12) || '?'} (${app.build_source})`;
  const shell = app.shell_version.toLowerCase().replace('/', ' ');
  return [
    ['diag_build', joined(`v${app.version}`, build, `protocol ${app.protocol_version}`, shell)],
    [
      'diag_device',
      joined(device.id || '—', device.revoked && 'REVOKED', `server p${device.server_protocol_version}`),
    ],
    ['diag_actions', joined(actions.phase, actions.last_error, `done ${actions.actions_done}`)],
    ['diag_runs', list(runs.map(({ run_id, phase }) => `${run_id || '?'}:${phase}`))],
    ['diag_control', list(control.map(({ mode, id }) => `${mode}:${id.slice(0, 10)}`))],
    [
      'diag_journal',
      joined(
        `${journal.result_pending} results`,
        `${journal.executing} executing`,
        `${journal.pending_stops} stops`,
      ),
    ],
  ];
}

const list = (items: string[]) => items.join(', ') || '—';
