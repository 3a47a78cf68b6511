// Who may edit each app that the owner built, from a chat or a group, and what was done there.
import { route } from '../../../shared/platform-path.ts';
import { busyButton, whileBusy } from '../../controls/busy-button.ts';
import { loadingNote } from '../../controls/load-notes.ts';
import { literal } from '../../controls/panel-parts.ts';
import { button } from '../../shared/element.ts';
import { joined } from '../../words/figures.ts';
import { isolated } from '../../words/isolated.ts';
import {
  asList,
  asNumber,
  asRecord,
  asText,
  badge,
  errorText,
  fill,
  fmtDate,
  h,
  listIn,
  loadedView,
  readFailure,
  type ScreenContext,
} from '../host/index.ts';
import { field, readNamed, status, statusLine, type Named } from '../kits/account/index.ts';
import { maskPhone } from './mask-phone.ts';
import { has, t } from './words.ts';

type Scope = 'global' | 'group' | 'agent';
const SCOPES: Scope[] = ['global', 'group', 'agent'];
const tones = { global: '', group: 'warn', agent: 'accent' } as const;
const actionTones: Record<string, 'ok' | 'bad' | 'accent' | 'warn' | ''> = {
  edit: 'accent',
  edit_denied: 'bad',
  grant: 'ok',
  revoke: 'warn',
  publish: '',
};

interface Group {
  jid: string;
  name: string;
}

export function systemEditing(ctx: ScreenContext, groups: () => Group[]) {
  let apps: Named[] = [];
  let agents: Named[] = [];
  let appId = '';
  let isOn: boolean | undefined;
  let failed = '';
  let refreshScopes = () => {};
  let reloadLog: () => unknown = () => {};
  const panels = new Map<HTMLElement, { node: HTMLElement; show(): void }>();
  const appName = () => apps.find(({ id }) => id === appId)?.name ?? '';
  const begin = ctx.newest();

  async function load() {
    const isWanted = begin();
    failed = '';
    if (isOn === undefined) showAll();
    try {
      const [enabled, allApps, team] = await Promise.all([
        isSwitchedOn(ctx),
        ctx.get('/api/apps'),
        ctx.get('/api/agents'),
      ]);
      if (!isWanted()) return;
      isOn = enabled;
      apps = listIn(allApps, 'apps')
        .map(asRecord)
        .map(({ id, name, title }) => ({
          id: asText(id),
          name: asText(name) || asText(title) || asText(id),
        }));
      agents = listIn(team, 'agents')
        .map(asRecord)
        .filter(({ metadata }) => asRecord(metadata).is_agent_manager !== true)
        .map(readNamed);
      if (!apps.some(({ id }) => id === appId)) appId = apps[0]?.id ?? '';
    } catch (failure) {
      if (!isWanted()) return;
      failed = errorText(failure, t('acc_perms_load_failed'));
    }
    showAll();
  }

  const showAll = () => panels.forEach(({ show }) => show());

  /** What stands in both tabs until there is an app to show. */
  function gate() {
    if (failed)
      return h(
        '.fail-note',
        h('p.empty', { role: 'alert' }, failed),
        busyButton('ghost', t('acc_retry'), load),
      );
    if (isOn === undefined) return loadingNote();
    if (!isOn) return h('p.empty', t('acc_perms_ed_off'));
    if (!apps.length) return [h('p.muted', t('acc_perms_ed_intro')), h('p.empty', t('acc_perms_no_apps'))];
    return null;
  }

  function appPicker() {
    const picker = h(
      'select',
      { onchange: choose },
      apps.map(({ id, name }) => h('option', { value: id }, name)),
    );
    picker.value = appId;
    function choose() {
      appId = picker.value;
      showAll();
    }
    return field(t('acc_perms_system'), picker);
  }

  /** A tab whose parts are built once. What belongs to another app goes at the change. */
  function tab(panel: HTMLElement, build: () => { node: HTMLElement; show(): void }, intro?: string) {
    let content: ReturnType<typeof build> | undefined;
    let shown = '';
    function show() {
      const closed = gate();
      if (closed) {
        shown = '';
        return void fill(panel, closed);
      }
      const signature = JSON.stringify([appId, apps]);
      content ??= build();
      if (shown !== signature) {
        const hadFocus = panel.querySelector('select') === document.activeElement;
        const picker = appPicker();
        fill(panel, h('.ns-stack.perm-system', intro && h('p.muted', intro), picker, content.node));
        if (hadFocus) picker.querySelector('select')?.focus();
      }
      shown = signature;
      content.show();
    }
    panels.set(panel, { node: panel, show });
    show();
  }

  /** Of the chosen app; replaced whole when another is chosen. */
  function listOf<Entry>(
    read: (id: string) => Promise<Entry[]>,
    row: (entry: Entry) => HTMLElement,
    empty: string,
  ) {
    const node = h('div');
    let shownFor = '';
    let view: ReturnType<typeof loadedView<Entry[]>> | undefined;
    return {
      node,
      show() {
        if (shownFor === appId) return view?.reload();
        shownFor = appId;
        const own = appId;
        view = loadedView(ctx, {
          load: () => read(own),
          paint: (entries) => (entries.length ? h('ul.panel-rows', entries.map(row)) : h('p.empty', empty)),
          failed: t('acc_perms_load_failed'),
        });
        fill(node, view.node);
      },
      reload: () => view?.reload(),
    };
  }

  const log = () =>
    listOf(
      async (id) =>
        asList(asRecord(await ctx.get(route`/api/system-grants/audit?app_id=${id}&limit=300`)).audit).map(
          asRecord,
        ),
      logRow,
      t('acc_perms_no_log'),
    );

  function editors() {
    const line = statusLine();
    const phone = h('input', {
      type: 'tel',
      dir: 'auto',
      autocomplete: 'off',
      placeholder: t('acc_perms_phone_ph'),
      oninput: setReady,
    });
    const name = h('input', { dir: 'auto', autocomplete: 'off', placeholder: t('acc_perms_name_ph') });
    phone.ariaLabel = t('acc_perms_phone_ph');
    name.ariaLabel = t('acc_perms_name_ph');
    const submit = h('button.primary', { type: 'submit', disabled: true }, t('acc_perms_grant_btn'));
    const which = h('select', { hidden: true });
    let scope: Scope = 'global';
    const buttons = SCOPES.map((one) => button('', t(`acc_perms_scope_${one}`), () => choose(one)));

    function choose(next: Scope) {
      scope = next;
      which.hidden = scope === 'global';
      which.value = '';
      offerScopes();
      for (const [at, one] of buttons.entries()) one.ariaPressed = String(SCOPES[at] === scope);
    }

    function offerScopes() {
      if (scope === 'global') return;
      const chosen = which.value;
      const all = scope === 'group' ? groups().map(({ jid, name }) => ({ id: jid, name })) : agents;
      const first = t(scope === 'group' ? 'acc_perms_pick_group' : 'acc_perms_pick_agent');
      which.ariaLabel = first;
      fill(
        which,
        h('option', { value: '' }, first),
        all.map(({ id, name }) => h('option', { value: id }, name)),
      );
      which.value = all.some(({ id }) => id === chosen) ? chosen : '';
    }

    function setReady() {
      submit.disabled = !phone.value.trim();
    }

    async function grant() {
      status(line);
      const number = phone.value.trim();
      if (!appId || !number) return status(line, t('acc_perms_need_phone'), 'error');
      if (scope !== 'global' && !which.value)
        return status(line, t(scope === 'group' ? 'acc_perms_need_group' : 'acc_perms_need_agent'), 'error');
      try {
        const { already } = asRecord(
          await ctx.api('POST', '/api/system-grants', {
            app_id: appId,
            grantee_phone: number,
            grantee_name: name.value.trim(),
            ctx_type: scope,
            ctx_value: scope === 'global' ? '' : which.value,
          }),
        );
        status(line, t(already === true ? 'acc_perms_already' : 'acc_perms_granted'), 'ok');
        phone.value = name.value = '';
        setReady();
        await changed();
      } catch (failure) {
        status(line, errorText(failure, t('acc_perms_grant_failed')), 'error');
      }
    }

    function onsubmit(event: Event) {
      event.preventDefault();
      void whileBusy(submit, grant);
    }

    const rights: { node: HTMLElement; show(): unknown; reload(): unknown } = listOf(
      async (id) =>
        asList(asRecord(await ctx.get(route`/api/system-grants?app_id=${id}`)).grants).map(asRecord),
      (one) =>
        rightRow(one, () => {
          status(line);
          return changed();
        }),
      t('acc_perms_no_grants'),
    );
    const changed = (): Promise<unknown> => Promise.all([rights.reload(), reloadLog()]);
    choose('global');
    const node = h(
      '.ns-stack.perm-system',
      h(
        'form.ns-card.ns-stack',
        { onsubmit },
        h('h2', t('acc_perms_grant_title')),
        h('.ns-row', h('.ns-grow.perm-phone', phone), h('.ns-grow', name), submit),
        h(
          '.ns-row',
          h('span.ns-faint', t('acc_perms_scope')),
          h('.segmented', { role: 'group', ariaLabel: t('acc_perms_scope') }, buttons),
          h('.ns-grow', which),
        ),
        h('p.ns-faint', t('acc_perms_grant_note')),
        line,
      ),
      rights.node,
    );
    return {
      node,
      show() {
        offerScopes();
        status(line);
        void rights.show();
      },
      offerScopes,
    };
  }

  /** The group or agent that a right is limited to; its id when it isn't known here. */
  function placeName(scope: Scope, id: string) {
    const known =
      scope === 'group' ? groups().find(({ jid }) => jid === id) : agents.find((one) => one.id === id);
    return known?.name ?? id;
  }

  function rightRow(one: Record<string, unknown>, reload: () => unknown) {
    const [name, phone] = [asText(one.grantee_name), maskPhone(asText(one.grantee_id))];
    const scope = SCOPES.find((known) => known === one.ctx_type) ?? 'global';
    const tag = badge(t(`acc_perms_scope_${scope}`), tones[scope]);
    tag.dataset.tip = placeName(scope, asText(one.ctx_value)) || t('acc_perms_scope_global');
    const revoke = busyButton('', t('acc_perms_revoke'), async () => {
      const question = t('acc_perms_revoke_confirm', { name: name ? isolated(name) : phone });
      if (!(await ctx.confirm(question, { ok: t('acc_perms_revoke'), danger: true }))) return;
      try {
        const answer = asRecord(await ctx.api('POST', route`/api/system-grants/${asText(one.id)}/revoke`));
        ctx.toast(t('acc_perms_revoked', { n: asNumber(answer.revoked_count) || 1 }), 'ok');
      } catch (failure) {
        ctx.toast(errorText(failure, t('acc_perms_revoke_failed')), 'error');
      }
      await reload();
    });
    const by = asText(one.granted_by_name);
    return h(
      'li.perm-line.ns-row',
      { dataset: { grant: asText(one.id) } },
      h(
        '.ns-grow',
        h(
          'p',
          h('strong', h('bdi', name || t('acc_perms_unnamed'))),
          ' ',
          h('span.ns-faint', literal(phone)),
        ),
        h(
          'p.ns-faint',
          joined(
            by ? t('acc_perms_granted_by', { name: isolated(by) }) : t('acc_perms_granted_by_owner'),
            channelOf(one),
            fmtDate(asText(one.created_at)),
          ),
        ),
      ),
      tag,
      revoke,
    );
  }

  return {
    load,
    appName,
    paintEditors(panel: HTMLElement) {
      tab(
        panel,
        () => {
          const made = editors();
          refreshScopes = made.offerScopes;
          return made;
        },
        t('acc_perms_ed_intro'),
      );
    },
    paintLog(panel: HTMLElement) {
      tab(panel, () => {
        const made = log();
        reloadLog = made.reload;
        return made;
      });
    },
    groupsChanged: () => refreshScopes(),
  };
}

/** Only a platform that doesn't know the route has it switched off. */
async function isSwitchedOn(ctx: ScreenContext) {
  try {
    return asRecord(await ctx.get('/api/system-grants/config')).enabled === true;
  } catch (failure) {
    if (readFailure(failure).status === 404) return false;
    throw failure;
  }
}

/** A Latin name that would else take the date behind it along. */
const channelOf = ({ channel }: Record<string, unknown>) => !!channel && isolated(asText(channel));

function logRow(one: Record<string, unknown>) {
  const action = asText(one.action);
  const key = `acc_perms_act_${action}`;
  const actor = asText(one.actor_id);
  const detail = asText(one.detail);
  return h(
    'li.perm-line.ns-row',
    badge(has(key) ? t(key) : action, actionTones[action] ?? ''),
    h(
      '.ns-grow',
      h(
        'p',
        h('strong', h('bdi', asText(one.actor_name) || t('acc_perms_unknown'))),
        ' ',
        h('span.ns-faint', actor && actor !== 'owner' ? literal(maskPhone(actor)) : t('acc_perms_you')),
      ),
      !!detail && h('p.muted', h('bdi', detail)),
    ),
    h('span.ns-faint', joined(channelOf(one), fmtDate(asText(one.created_at)))),
  );
}
