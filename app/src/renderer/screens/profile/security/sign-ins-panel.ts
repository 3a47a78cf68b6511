// Where the owner is signed in, and the log of security events.
import { panelRows } from '../../../controls/panel-parts.ts';
import { button } from '../../../shared/element.ts';
import { joined } from '../../../words/figures.ts';
import { badge, fmtDate, h, repaint, type ScreenContext } from '../../host/index.ts';
import {
  revokeOthers,
  revokeSession,
  saveSecuritySettings,
  type AccountSecurity,
  type SecurityEvent,
  type SignInSession,
} from './routes.ts';
import type { SecurityActions } from './security-actions.ts';
import { has, t } from '../words.ts';

const SHOWN_EVENTS = 30;

export function signInsPanel(ctx: ScreenContext, actions: SecurityActions) {
  const node = h('section.ns-card.ns-stack', { tabIndex: -1 });

  const rows = panelRows(sessionRow);
  function paint({ sessions, settings, idle_timeout_choices }: AccountSecurity) {
    repaint(node, () => [
      h(
        '.ns-row',
        h('h2.ns-grow', t('acc_profile_sec_sessions_title')),
        button('danger', t('acc_profile_sec_sessions_signOutOthers'), signOutOthers),
      ),
      rows(sessions),
      idleChoice(settings.idle_timeout_minutes, idle_timeout_choices),
    ]);
  }

  async function signOutOthers() {
    const ok = t('acc_profile_sec_sessions_signOutOthers');
    if (!(await ctx.confirm(t('acc_profile_others_confirm'), { ok, danger: true }))) return;
    await actions.run(async () => {
      await revokeOthers(ctx);
      actions.say(t('acc_profile_sec_sessions_signedOutOthers'), 'ok');
      await actions.reload();
    });
  }

  function sessionRow({ id, device, current, country, ip, last_seen_at }: SignInSession) {
    const name = device || t('acc_profile_browser');
    const signOut = button('tiny-btn', t('acc_profile_sec_sessions_signOut'), () =>
      actions.run(async () => {
        await revokeSession(ctx, id);
        await actions.reload();
      }),
    );
    return h(
      'li.panel-row',
      h(
        '.set-text',
        h(
          'p.panel-row-title',
          h('bdi', { 'data-row-name': '' }, name),
          current && [' · ', badge(t('acc_profile_sec_sessions_current'), 'ok')],
        ),
        h('p.panel-row-line', joined(country, ip)),
        h('p.panel-row-line', t('acc_profile_sec_sessions_lastSeen', { when: fmtDate(last_seen_at) })),
      ),
      !current && signOut,
    );
  }

  function idleChoice(current: number, choices: number[]) {
    const select = h(
      'select',
      { disabled: actions.isBusy() },
      choices.map((minutes) =>
        h('option', { value: String(minutes), selected: minutes === current }, idleWords(minutes)),
      ),
    );
    select.onchange = () => {
      const idle_timeout_minutes = Number(select.value);
      void actions.run(async () => {
        await saveSecuritySettings(ctx, { idle_timeout_minutes });
        await actions.reload();
      });
    };
    return h('label.ns-row.profile-idle', h('span.ns-grow', t('acc_profile_sec_sessions_idle')), select);
  }

  return { node, paint };
}

function idleWords(minutes: number) {
  if (!minutes) return t('acc_profile_sec_sessions_idleOff');
  return minutes < 120
    ? t('acc_profile_sec_sessions_idleMinutes', { n: minutes })
    : t('acc_profile_sec_sessions_idleHours', { n: minutes / 60 });
}

export function trailPanel() {
  const node = h('section.ns-card.ns-stack');

  function eventRow({ created_at, event, result, country, ip }: SecurityEvent) {
    const key = `acc_profile_sec_event_${event}`;
    return h(
      'li.acc-log-row.ns-row',
      h('span', has(key) ? t(key) : event),
      result === 'failed' && badge(t('acc_profile_sec_events_failed'), 'bad'),
      h('.ns-row.ns-end', h('span.ns-faint', joined(country, ip)), h('time.ns-faint', fmtDate(created_at))),
    );
  }

  const paint = ({ events }: AccountSecurity) =>
    repaint(node, () => [
      h('h2', t('acc_profile_sec_events_title')),
      events.length
        ? h('ul', events.slice(0, SHOWN_EVENTS).map(eventRow))
        : h('p.muted', t('acc_profile_sec_events_empty')),
    ]);
  return { node, paint };
}
