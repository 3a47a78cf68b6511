// Who may edit the chosen app: a form that adds somebody, and a row for each editor, to revoke the right.
import { busyButton } from '../../controls/busy-button.ts';
import { whileSent } from '../../controls/locked-form.ts';
import { keepFields } from '../../controls/kept-fields.ts';
import { literal } from '../../controls/panel-parts.ts';
import { button } from '../../shared/element.ts';
import { joined } from '../../words/figures.ts';
import { inOwnDirection } from '../../words/isolate.ts';
import { badge, errorText, fill, fmtDate, h, whenSubmitted, type ScreenContext } from '../host/index.ts';
import { status, statusLine, type Named } from '../kits/account/index.ts';
import { maskPhone } from './mask-phone.ts';
import { missingIn, SCOPES, type Right, type Scope, type systemRights } from './system-rights.ts';
import { t } from './words.ts';

const tones = { global: '', group: 'warn', agent: 'accent' } as const;

/** Makes a list about an app: who may edit it, or what these people did. `show` reads it for the app chosen now. */
export type AppList = <Entry>(
  read: (appId: string) => Promise<Entry[]>,
  row: (entry: Entry) => HTMLElement,
  empty: string,
) => { node: HTMLElement; show(): unknown; reload(): unknown };

interface Parts {
  ctx: ScreenContext;
  calls: ReturnType<typeof systemRights>;
  appId(): string;
  /** The WhatsApp groups, or the agents, that a right may be limited to. */
  places(scope: 'group' | 'agent'): Named[];
  listOf: AppList;
  /** Called when a right was granted or revoked. */
  changed(): unknown;
}

export function editorsTab({ ctx, calls, appId, places, listOf, changed }: Parts) {
  const line = statusLine();
  const phone = h('input', {
    type: 'tel',
    dir: 'auto',
    autocomplete: 'off',
    placeholder: t('acc_perms_phone_ph'),
    ariaLabel: t('acc_perms_phone_ph'),
    oninput: setReady,
  });
  const name = h('input', {
    dir: 'auto',
    autocomplete: 'off',
    placeholder: t('acc_perms_name_ph'),
    ariaLabel: t('acc_perms_name_ph'),
  });
  const submit = h('button.primary', { type: 'submit', disabled: true }, t('acc_perms_grant_btn'));
  const which = h('select', { hidden: true });
  let scope: Scope = 'global';
  const buttons = SCOPES.map((one) => button('', t(`acc_perms_scope_${one}`), () => choose(one)));
  const rights = listOf(calls.rights, drawRight, t('acc_perms_no_grants'));
  choose('global');
  const onsubmit = whenSubmitted(() => whileSent(submit, () => kept.save(grant)));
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

  function choose(next: Scope) {
    scope = next;
    which.hidden = scope === 'global';
    which.value = '';
    offerPlaces();
    for (const [at, one] of buttons.entries()) one.ariaPressed = String(SCOPES[at] === scope);
  }

  function offerPlaces() {
    if (scope === 'global') return;
    const chosen = which.value;
    const all = places(scope);
    const first = t(scope === 'group' ? 'acc_perms_pick_group' : 'acc_perms_pick_agent');
    which.ariaLabel = first;
    fill(
      which,
      h('option', { value: '' }, first),
      all.map((one) => h('option', { value: one.id }, one.name)),
    );
    which.value = all.some(({ id }) => id === chosen) ? chosen : '';
  }

  const kept = keepFields(node, {
    ...ctx.copyOf('editor'),
    fields: { phone, name, scope: { get: () => scope, set: choose }, which },
  });

  function setReady() {
    submit.disabled = !phone.value.trim();
  }

  async function grant() {
    const wish = {
      appId: appId(),
      phone: phone.value.trim(),
      name: name.value.trim(),
      scope,
      place: which.value,
    };
    const missing = missingIn(wish);
    status(line);
    if (missing) {
      status(line, t(missing), 'error');
      return false;
    }
    let isGranted = false;
    try {
      const hadIt = await calls.grant(wish);
      isGranted = true;
      status(line, t(hadIt ? 'acc_perms_already' : 'acc_perms_granted'), 'ok');
      phone.value = name.value = '';
      setReady();
      await readAgain();
    } catch (failure) {
      status(line, errorText(failure, t('acc_perms_grant_failed')), 'error', failure);
    }
    return isGranted;
  }

  const readAgain = () => Promise.all([rights.reload(), changed()]);

  function drawRight(one: Right) {
    const [called, number] = [one.name, maskPhone(one.phone)];
    const place = one.scope === 'global' ? undefined : places(one.scope).find(({ id }) => id === one.place);
    const tag = badge(t(`acc_perms_scope_${one.scope}`), tones[one.scope]);
    tag.dataset.tip = (place?.name ?? one.place) || t('acc_perms_scope_global');
    const revoke = busyButton('', t('acc_perms_revoke'), async () => {
      const question = t('acc_perms_revoke_confirm', { name: called ? inOwnDirection(called) : number });
      if (!(await ctx.confirm(question, { ok: t('acc_perms_revoke'), danger: true }))) return;
      try {
        ctx.toast(t('acc_perms_revoked', { n: await calls.revoke(one) }), 'ok');
      } catch (failure) {
        ctx.toastFailure(failure, errorText(failure, t('acc_perms_revoke_failed')));
      }
      status(line);
      await readAgain();
    });
    return h(
      'li.perm-line.ns-row',
      { dataset: { grant: one.id } },
      h(
        '.ns-grow',
        h(
          'p',
          h('strong', h('bdi', { 'data-row-name': '' }, called || t('acc_perms_unnamed'))),
          ' ',
          h('span.ns-faint', literal(number)),
        ),
        h(
          'p.ns-faint',
          joined(
            one.by
              ? t('acc_perms_granted_by', { name: inOwnDirection(one.by) })
              : t('acc_perms_granted_by_owner'),
            one.channel && inOwnDirection(one.channel),
            fmtDate(one.at),
          ),
        ),
      ),
      tag,
      revoke,
    );
  }

  return {
    node,
    show() {
      offerPlaces();
      kept.mergeRecord();
      status(line);
      void rights.show();
    },
    offerPlaces() {
      offerPlaces();
      kept.mergeRecord();
    },
  };
}
