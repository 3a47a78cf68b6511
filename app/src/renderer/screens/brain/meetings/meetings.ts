// The bots that join the owner's calls, and the meetings they recorded.
import { busyButton } from '../../../controls/busy-button.ts';
import { whileSent } from '../../../controls/locked-form.ts';
import { keepFields } from '../../../controls/kept-fields.ts';
import { panelRow, panelRows } from '../../../controls/panel-parts.ts';
import { lateFailureText, toastFailure } from '../../../controls/late-failures.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { isUnsure } from '../../../shared/unanswered.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import {
  badge,
  errorText,
  fill,
  fmtDate,
  h,
  loadedView,
  readFailure,
  whenSubmitted,
} from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import type { Meeting } from '../routes/index.ts';
import { has, t } from '../words.ts';
import { openMeeting } from './meeting-sheet.ts';

const POLL_MS = 5000;

const refusals = {
  401: 'meeting_sign_in',
  402: 'meeting_subscription',
  409: 'meeting_pending',
  503: 'meeting_unavailable',
} as const;

function refusalOf(failure: unknown) {
  const { status } = readFailure(failure);
  return refusals[status as keyof typeof refusals] ?? 'meeting_failed';
}

export function meetingsView(brain: Brain) {
  const { ctx, routes, attempt } = brain;
  const whenOther = whenDifferent();
  let list: HTMLElement | undefined;
  let stopPoll = () => {};

  const rows = panelRows(meetingRow);
  const view = loadedView(ctx, {
    key: 'meetings',
    load: routes.listMeetings,
    failed: t('meetings_failed'),
    paint(meetings: Meeting[]) {
      whenOther(meetings, () => (list = meetings.length ? rows(meetings) : h('p.empty', t('no_meetings'))));
      return list;
    },
  });

  const link = h('input', {
    type: 'url',
    dir: 'ltr',
    placeholder: 'https://meet.example.com/abc-defg-hij',
    ariaLabel: t('meeting_link'),
  });
  const send = h('button.primary', { type: 'submit' }, t('send_bot'));
  const line = h('p.ns-faint', { role: 'status' });

  async function sendBot() {
    const address = link.value.trim();
    if (!address) {
      link.focus();
      return false;
    }
    fill(line);
    try {
      await routes.sendBot(address);
      link.value = '';
      line.className = 'ns-faint';
      line.textContent = t('meeting_sent');
      await view.reload();
      return true;
    } catch (failure) {
      const refusal = refusalOf(failure);
      const why = isUnsure(failure) ? errorText(failure) : t(refusal);
      const seePlans = () => ctx.window.openScreen('upgrade');
      line.className = 'write-why';
      fill(
        line,
        why,
        ' ',
        refusal === 'meeting_subscription' && button('tiny-btn', t('see_plans'), seePlans),
      );
      if (!line.checkVisibility()) toastFailure(failure, lateFailureText(t('tab_meetings'), why));
      if (isUnsure(failure)) await view.reload(); // the bot may have been sent all the same
      return false;
    }
  }

  const change = (act: () => Promise<unknown>) =>
    attempt(async () => {
      await act();
      await view.reload();
    });

  async function remove({ id }: Meeting) {
    if (await ctx.confirm(t('confirm_delete_meeting'), { ok: t('delete'), danger: true }))
      await change(() => routes.deleteMeeting(id));
  }

  function meetingRow(meeting: Meeting) {
    const { id, title, status, created_date, summary, has_transcript, is_summarizing } = meeting;
    const { row, text, actions } = panelRow(iconEl('video', 16));
    const key = `mstatus_${status}`;
    const tone = status === 'fatal' ? 'bad' : ['done', 'analysis_done'].includes(status) ? 'ok' : 'warn';
    text.append(
      h(
        '.panel-row-title.ns-row',
        h('bdi', { 'data-row-name': '' }, title),
        badge(has(key) ? t(key) : status, tone),
      ),
      h('.panel-row-line', fmtDate(created_date)),
    );
    if (has_transcript || summary)
      actions.append(button('', t('details'), () => openMeeting(brain, meeting)));
    if (status === 'done' && !summary) {
      const summarize = busyButton('', t(is_summarizing ? 'summarizing' : 'summarize'), () =>
        change(() => routes.summarize(id)),
      );
      summarize.disabled = is_summarizing;
      actions.append(summarize);
    }
    actions.append(busyButton('danger', t('delete'), () => remove(meeting)));
    return row;
  }

  const onsubmit = whenSubmitted(() => whileSent(send, () => kept.save(sendBot)));

  const form = h('form.brain-send', { noValidate: true, onsubmit }, link, send);
  const kept = keepFields(form, { ...ctx.copyOf('bot'), fields: { link } });
  const node = h(
    '.ns-page',
    h('div', h('h2', t('meetings_title')), h('p.muted', t('meetings_sub'))),
    h(
      '.ns-stack',
      form,
      line,
      h(
        '.ns-row',
        button('ghost tiny-btn', t('record_instead'), () => brain.show('record')),
      ),
    ),
    h('section', h('h3', t('meeting_log')), view.node),
  );

  return {
    node,
    reload: view.reload,
    enter() {
      stopPoll();
      stopPoll = ctx.every(POLL_MS, view.reload);
    },
    leave: () => stopPoll(),
  };
}
