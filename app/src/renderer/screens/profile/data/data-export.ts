// Requests a copy of all the account's data, which the platform prepares and sends by email.
import { isBeingPrepared } from '../../../../shared/records/owner-settings.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import {
  fill,
  asRecord,
  asText,
  errorText,
  fmtDay,
  h,
  listIn,
  readUpToDate,
  type ScreenContext,
} from '../../host/index.ts';
import { status, statusLine } from '../../kits/account/index.ts';
import { t } from '../words.ts';

const POLL_MS = 8000;

interface DataExport {
  status: string;
  expires_at: string;
}

export function dataExport(ctx: ScreenContext): HTMLElement {
  const line = statusLine();
  const standing = h('p.muted', { role: 'status' });
  const trouble = h('.ns-row', { hidden: true });
  const start = busyButton('primary', '', begin);
  let latest: DataExport | undefined;
  let isStarting = false;
  let stopPoll = () => {};

  const beginRead = ctx.newest();
  async function read() {
    const isWanted = beginRead();
    stopPoll();
    try {
      const answer = await readUpToDate(() => ctx.get('/api/auth/data-export'), isWanted);
      if (!isWanted()) return;
      const [first] = listIn(answer, 'exports').map(asRecord);
      const before = latest;
      latest = first && { status: asText(first.status), expires_at: asText(first.expires_at) };
      fill(trouble).hidden = true;
      // the message that the copy is being prepared is outdated once the copy is ready or has failed
      if (isBeingPrepared(before) && !isBeingPrepared(latest)) status(line);
    } catch (failure) {
      if (!isWanted()) return;
      sayFailed(failure);
    }
    paint();
    if (isBeingPrepared(latest)) stopPoll = ctx.later(POLL_MS, read);
  }

  function sayFailed(failure: unknown) {
    const why = h(
      'span.acc-status.ns-error',
      { role: 'alert' },
      errorText(failure, t('profile_exports_failed')),
    );
    fill(trouble, why, busyButton('tiny-btn', t('request_retry'), read)).hidden = false;
  }

  function paint() {
    const isWorking = isBeingPrepared(latest);
    start.disabled = isStarting || isWorking;
    fill(
      start,
      isStarting
        ? t('acc_profile_export_starting')
        : t(isWorking ? 'acc_profile_export_preparing' : 'acc_profile_export_title'),
    );
    standing.textContent = standingWords();
    standing.hidden = !standing.textContent || !line.hidden;
  }

  function standingWords() {
    if (isBeingPrepared(latest)) return t('acc_profile_export_working');
    if (latest?.status === 'failed') return t('acc_profile_export_last_failed');
    if (latest?.status !== 'ready') return '';
    return t('acc_profile_export_ready', { date: fmtDay(latest.expires_at) });
  }

  async function begin() {
    if (isStarting || isBeingPrepared(latest)) return;
    isStarting = true;
    status(line);
    paint();
    try {
      await ctx.api('POST', '/api/auth/data-export');
      latest = { status: 'queued', expires_at: '' };
      status(line, t('acc_profile_export_started'), 'ok');
    } catch (failure) {
      status(line, errorText(failure, t('acc_profile_export_failed')), 'error', failure);
    }
    isStarting = false;
    await read();
  }

  paint();
  void read();
  return h(
    'section.ns-card.ns-stack',
    h('h2', t('acc_profile_export_title')),
    h('p.muted', t('acc_profile_export_text')),
    line,
    standing,
    trouble,
    h('.ns-row', start),
  );
}
