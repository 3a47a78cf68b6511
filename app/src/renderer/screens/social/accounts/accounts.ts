// The dialog with the accounts on which posts are published. `connecting.ts` connects these accounts.
import './accounts.css';
import { busyButton } from '../../../controls/busy-button.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { meter } from '../../../controls/meter.ts';
import type { OpenDialog } from '../../../controls/open-dialog.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { badge, h, partOf, repaint, type Child } from '../../host/index.ts';
import { accountLine, networkIds, networkLabel, networkTile } from '../../kits/social/index.ts';
import type { Hub, SheetArguments } from '../hub.ts';
import type { Account, Accounts } from '../post-records.ts';
import { t } from '../words.ts';
import { connecting } from './connecting.ts';

const MAIN = ['instagram', 'tiktok', 'youtube', 'facebook'];
const MORE = networkIds.filter((id) => !MAIN.includes(id));

export function accountsSheet(hub: Hub, opened: SheetArguments['accounts']): OpenDialog {
  const { ctx, leave } = partOf(hub.ctx);
  const accounts = connecting(ctx, hub, paint);
  /** The id of the account whose disconnecting the owner is asked to confirm. */
  let asksAbout = '';
  let showsMore = false;

  const body = h('.ns-stack.hub-accounts');
  const foot = h('.ns-row');
  const sheet = ctx.sheet({ title: t('acc.title'), over: hub.over, body, actions: foot });

  function usage({ slots, connected }: Accounts): Child {
    const isCounted = !!slots?.isCounted && slots.allowance > 0;
    const u = slots?.used ?? connected.length;
    const bar = isCounted && meter(() => t('acc.meter', { u, a: slots.allowance }));
    if (bar) bar.show(Math.min(100, (u / slots.allowance) * 100));
    return h(
      '.hub-usage',
      h(
        'strong',
        isCounted
          ? t('acc.meter', { u, a: slots.allowance })
          : t('acc.count', { u: connected.length, n: connected.length }),
      ),
      bar && bar.element,
      slots?.mayConnect === false && h('p.ns-faint', t('acc.noSlot')),
    );
  }

  function accountRow(account: Account) {
    const { id, isLost, platform } = account;
    const name = account.display_name || account.username || networkLabel(platform);
    const isAsked = asksAbout === id;
    const ask = (about: string) => () => {
      asksAbout = about;
      paint();
    };
    const disconnect = async () => {
      if (await accounts.disconnect(account)) ask('')();
    };
    const off = button('danger', t('disconnect_account'), isAsked ? disconnect : ask(id));
    off.disabled = isAsked && accounts.isBusy();
    return h(
      'li.hub-account',
      h('.hub-account-who', accountLine(account, { size: 40 }), isLost && badge(t('acc.reconnect'), 'warn')),
      isAsked && h('p', { role: 'alert' }, t('acc.disconnectAsk', { name })),
      isAsked && button('', t('cancel'), ask('')),
      off,
    );
  }

  const tile = (network: string, isOpen: boolean) =>
    h(
      'button.hub-connect',
      { type: 'button', disabled: !isOpen, onclick: () => accounts.connect(network) },
      networkTile(network, { size: 40, title: '' }),
      networkLabel(network),
    );

  function plannedRow(account: Account, isOpen: boolean) {
    const link = button('', t('connectAccount'), () => accounts.connect(account.platform));
    link.disabled = !isOpen;
    const who = h('.hub-account-who', accountLine(account, { size: 40 }), badge(t('acc.planned')));
    return h('li.hub-account', who, link);
  }

  function networks({ offered }: Accounts, isOpen: boolean): Child {
    const more = MORE.filter((id) => !offered.length || offered.includes(id));
    const toggle = button('ghost', t(showsMore ? 'acc.less' : 'acc.more'), () => {
      showsMore = !showsMore;
      paint();
    });
    toggle.ariaExpanded = String(showsMore);
    return [
      h('h3', t('connectAccount')),
      h(
        '.hub-connects',
        [...MAIN, ...(showsMore ? more : [])].map((network) => tile(network, isOpen)),
      ),
      more.length > 0 && toggle,
    ];
  }

  function paint() {
    if (ctx.signal.aborted) return;
    const { accounts: known } = hub.state;
    const { trouble, note, blocked } = accounts.state;
    const hasPlace = known?.slots?.mayConnect !== false;
    const isOpen = hasPlace && !accounts.isBusy();
    repaint(body, () => [
      known?.isAvailable === false && h('p', t('acc.unavailable')),
      trouble && h('p.failure', { role: 'alert' }, trouble),
      trouble && !known && busyButton('ghost', t('request_retry'), accounts.read),
      note && h('p', { role: 'status' }, note),
      !known && !trouble && loadingNote(),
      known && [
        usage(known),
        known.connected.length
          ? h('ul.hub-account-list', known.connected.map(accountRow))
          : h('p.ns-faint', t('acc.none')),
        known.planned.length > 0 &&
          h(
            'ul.hub-account-list',
            known.planned.map((account) => plannedRow(account, isOpen)),
          ),
        networks(known, isOpen),
        accounts.isConnecting() && h('p', { role: 'status' }, t('acc.connecting')),
        blocked &&
          h(
            'p',
            { role: 'alert' },
            t('acc.popupBlocked'),
            ' ',
            button('hub-link', t('acc.openLogin'), accounts.openByHand),
          ),
      ],
    ]);
    repaint(foot, () => {
      if (!known || hasPlace) return null;
      const price = known.slots?.price;
      const buy = button('primary', undefined, accounts.buySlot);
      buy.append(iconEl('plus', 16), price ? t('acc.addSlotPrice', { p: price }) : t('acc.addSlot'));
      buy.disabled = accounts.isBusy();
      return buy;
    });
    foot.parentElement?.toggleAttribute('hidden', hasPlace);
  }

  ctx.whenOutdated((hasReturned) => hasReturned && accounts.returned());
  ctx.onLeave(hub.onChange(paint));
  void sheet.closed.then(() => {
    leave();
    if (hub.ctx.signal.aborted) return;
    void hub.loadAccounts(); // an account may have been connected just now
    if (!opened?.staysHere) hub.go({});
  });
  paint();
  void accounts.read();
  return sheet;
}
