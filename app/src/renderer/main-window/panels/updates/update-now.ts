// The "Update now" action shared by the dialog, the sidebar card and the panel, with its progress.
import type { UpdateStatus } from '../../../../shared/records/update.ts';
import { listeners } from '../../../shared/listeners.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { mayDropWork } from '../../../shared/unsaved-work.ts';
import { refreshUpdateState, updateFailure } from '../../ground/notices/index.ts';
import { t } from './words.ts';

/** How long "Update now" is locked. Normally the app has restarted by then, or closed for the installer. */
const GONE_WITHIN_MS = 60_000;

const changed = listeners();
let isBusy = false;
let failure: (() => string) | undefined;

export const onUpdateNow = changed.add;
export const updateNowBusy = () => isBusy;
/** The last failure in words; empty if there is none. */
export const updateNowError = () => failure?.() ?? '';

export function failedBecause(cause: unknown) {
  const reason = updateFailure(cause);
  return reason ? t('upd_failed', { reason }) : t('updates_error');
}

export async function runUpdateNow() {
  if (isBusy || !(await mayDropWork())) return;
  failure = undefined;
  setBusy(true);
  const answer = await qv2
    .updateNow()
    .catch((detail: unknown) => ({ ok: false, reason: '', detail }) as const);
  if (answer.ok && !answer.dry_run) return void setTimeout(setBusy, GONE_WITHIN_MS, false);
  if (!answer.ok) {
    const { reason, detail } = answer;
    if (reason !== 'stays')
      failure = () => (reason === 'switching_active' ? t('sw_update_blocked') : failedBecause(detail));
    await refreshUpdateState().catch(() => {}); // the last known state stays
  }
  setBusy(false);
}

function setBusy(busy: boolean) {
  isBusy = busy;
  changed.tell();
}

export const isUnderWay = ({ phase, install }: UpdateStatus) =>
  isBusy || phase === 'downloading' || (install !== null && install.phase !== 'error');

export const percentOf = ({ install, progress }: UpdateStatus) =>
  Math.round(100 * (install && install.phase !== 'error' ? install.progress : progress));

/** The current step of the update in words; empty if none is under way. */
export function updateProgressLine(state: UpdateStatus): string {
  const { phase, install } = state;
  if (install?.phase === 'verifying' || install?.phase === 'verified') return t('upd_step_verify');
  if (install?.phase === 'installing') return t('upd_step_install');
  if (install?.phase === 'downloading' || phase === 'downloading')
    return t('upd_step_download', { percent: percentOf(state) });
  if (phase === 'checking') return t('updates_checking');
  return isBusy && phase === 'ready' ? t('upd_step_restart') : '';
}
