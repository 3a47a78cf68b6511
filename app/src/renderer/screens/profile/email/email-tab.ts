// The address from which each of the owner's apps sends email.
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { outcomeBar } from '../../../controls/outcome-bar.ts';
import { button } from '../../../shared/element.ts';
import { storedChoice } from '../../../shared/stored-choices.ts';
import {
  emptyNote,
  failNote,
  fill,
  h,
  lifeOf,
  loadedView,
  repaint,
  waitingNote,
  type Child,
  type ScreenContext,
} from '../../host/index.ts';
import { field, readOwnedApps, status, statusLine, type Named } from '../../kits/account/index.ts';
import { t } from '../words.ts';
import { activeSender } from './active-sender.ts';
import { domainWizard } from './domain-wizard.ts';
import { quickPath } from './quick-path.ts';
import { enabledRules, note } from './sender-parts.ts';
import { openSender } from './sender.ts';

/** A key of the page's local storage: the id of the app to select first. Nothing in our code writes it. */
const LAST_APP = 'qve2_app_id';

export function emailTab(ctx: ScreenContext): HTMLElement {
  const select = h('select', { 'data-passing': '' });
  select.onchange = () => choose(select.value);
  const area = h('div');
  const picker = h('.ns-stack', field(t('acc_profile_email_app'), select), area);
  let chosen = '';
  let endSender = () => {};

  const apps = loadedView(ctx, {
    key: 'apps',
    load: () => readOwnedApps(ctx),
    paint(list) {
      offer(list);
      return list.length ? picker : emptyNote(t('acc_profile_email_no_apps'), createApp());
    },
    failed: t('acc_profile_email_apps_failed'),
  });

  const createApp = () =>
    button('primary', t('acc_profile_email_create_app'), () => ctx.window.openScreen('studio'));

  function offer(list: Named[]) {
    const wanted = [chosen, storedChoice(LAST_APP)].find((id) => list.some((app) => app.id === id));
    const next = wanted ?? list[0]?.id ?? '';
    fill(
      select,
      list.map(({ id, name }) => h('option', { value: id, selected: id === next }, name)),
    );
    choose(next);
  }

  function choose(app: string) {
    if (app === chosen) return;
    chosen = app;
    endSender();
    endSender = () => {};
    fill(area);
    if (!app) return;
    const life = new AbortController();
    endSender = ctx.onLeave(() => life.abort());
    fill(area, senderView(ctx, app, life.signal));
  }

  return h('.ns-stack', h('p.muted', t('acc_profile_email_desc')), apps.node);
}

function senderView(ctx: ScreenContext, app: string, life: AbortSignal): HTMLElement {
  const content = h('.ns-stack.profile-sender', { tabIndex: -1 });
  const line = statusLine();
  const begun = h('div');
  let isPointedOut = false;
  const sender = openSender(ctx, app, life, draw);
  const { state } = sender;
  const rules = enabledRules(() => state.busy);

  function draw() {
    rules.clear();
    repaint(content, view);
    rules.apply();
    status(line, state.notice?.text, state.notice?.isFailure ? 'error' : 'ok');
    const copy = sender.copy();
    if (!copy || isPointedOut) return;
    isPointedOut = true;
    fill(begun, earlierChangesNote(copy, sender.discard));
  }

  function view(): Child {
    if (!state.status)
      return state.loadError
        ? failNote(state.loadError, sender.load)
        : waitingNote(t('senderDomains.loading'));
    if (state.status.onboarding?.status === 'suspended') return note('bad', t('emailSender.suspendedNotice'));
    if (sender.isAccepted()) return activeSender(ctx, sender, rules);
    return state.mode === 'gmail_oauth' ? quickPath(sender, rules) : domainWizard(sender, rules);
  }

  draw();
  void sender.load();
  // the owner gives Google's consent in the browser, so the result is read when they return
  lifeOf(life).whenOutdated(() => !state.busy && sender.load());
  return h('.ns-stack', begun, content, outcomeBar(line));
}
