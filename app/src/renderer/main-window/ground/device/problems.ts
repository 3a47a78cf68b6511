// Problems recorded on this computer. The records leave the computer only if the owner sends them.
import { cut } from '../../../../shared/cut.ts';
import type { CrashEntry } from '../../../../shared/records/problem.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { el } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { localize } from '../../../words/bound-texts.ts';
import { friendlyError } from '../../../words/failure-sentences.ts';
import { t, type WordKey } from '../../../words/lookup.ts';
import { relTime } from '../../../words/relative-time.ts';
import { sectionWith } from './section.ts';

const mostRows = 8;
const longestTip = 600;

/** The section that lists the problems. `entries` come newest first. */
export function problemsSection(entries: CrashEntry[], onCleared: () => unknown): HTMLElement {
  if (!entries.length) return sectionWith('problems_title', 'problems_none');

  const status = el('p', 'problems-status');
  status.role = 'status';
  const say = (words: () => string, failed: boolean) =>
    localize(status, words).classList.toggle('failure', failed);
  async function send() {
    status.replaceChildren();
    const outcome = await sendReport();
    say(() => t(outcome), outcome !== 'problems_sent');
  }
  async function clear() {
    try {
      await qv2.crashClear();
      if (status.isConnected) onCleared();
    } catch (failure) {
      say(() => friendlyError(failure), true);
    }
  }

  const rows = el('ul', 'problems');
  rows.append(...entries.slice(0, mostRows).map(problemRow));
  const section = sectionWith(
    'problems_title',
    'problems_hint',
    busyButton('ghost', () => t('clear'), clear),
    busyButton('primary', () => t('problems_send'), send),
  );
  section.append(status, rows);
  return section;
}

async function sendReport(): Promise<WordKey> {
  const outcome = await qv2.crashSend('').catch(() => undefined);
  if (outcome?.ok) return 'problems_sent';
  return outcome?.reason === 'not_connected' ? 'problems_need_account' : 'problems_send_failed';
}

function problemRow({ at, kind, message, stack }: CrashEntry) {
  const row = el('li');
  if (stack) row.dataset.tip = cut(stack, longestTip);
  row.append(
    Object.assign(
      el('time', 'muted', () => relTime(at)),
      { dateTime: at },
    ),
    Object.assign(el('span', '', message || kind), { dir: 'ltr' }),
  );
  return row;
}
