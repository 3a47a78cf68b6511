// The accounts that posts go out on. Connecting and paying happen in the owner's browser; the sheet notices the result.
import './accounts.css';
import { busyButton } from '../../../controls/busy-button.ts';
import { loadingNote } from '../../../controls/load-notes.ts';
import { meter } from '../../../controls/meter.ts';
import type { OpenDialog } from '../../../controls/open-dialog.ts';
import { iconEl } from '../../../look/icons.ts';
import { button } from '../../../shared/element.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { isWebAddress } from '../../../../shared/web-address.ts';
import { badge, h, partOf, readFailure, repaint, type Child } from '../../host/index.ts';
import { accountLine, failureText, networkIds, networkLabel, networkTile } from '../../kits/social/index.ts';
import type { Hub, SheetArguments } from '../hub.ts';
import type { Account, Accounts } from '../post-records.ts';
import { t } from '../words.ts';

const MAIN = ['instagram', 'tiktok', 'youtube', 'facebook'];
const MORE = networkIds.filter((id) => !MAIN.includes(id));

const POLL_MS = 3000;
const QUIET_TICKS = 10;
const PENDING_MS = 15 * 60_000;
const CHECKOUT_MS = 10 * 60_000;
const BURST = { reads: 5, ms: 1800 };
/** The window has the focus for a moment more when the browser opens. */
const REAL_RETURN_MS = 1500;

interface SignIn {
  network: string;
  state: string;
  /** The accounts that were fine before. */
  known: string[];
  openedAt: number;
}

const fineIds = (accounts: Accounts | undefined) =>
  accounts?.connected.filter(({ isLost }) => !isLost).map(({ id }) => id) ?? [];

/** Opens it in the owner's browser, and says whether that worked. */
const openOutside = async (address: string) =>
  isWebAddress(address) && (await qv2.openExternal(address).catch(() => undefined))?.ok === true;

export function accountsSheet(hub: Hub, opened: SheetArguments['accounts']): OpenDialog {
  const { ctx, leave } = partOf(hub.ctx);
  const { calls, state: shared } = hub;
  let signIn: SignIn | undefined;
  let checkoutAt = 0;
  /** A network that is being connected, "slot", or "off:" and an account. One at a time. */
  let busyWith = '';
  let asksAbout = '';
  let trouble = '';
  let note = '';
  let blocked: SignIn | undefined;
  let blockedAddress = '';
  let showsMore = false;
  let ticks = 0;
  let stopBurst = () => {};

  const body = h('.ns-stack.hub-accounts');
  const foot = h('.ns-row');
  const sheet = ctx.sheet({ title: t('acc.title'), over: hub.over, body, actions: foot });

  async function read() {
    await hub.loadAccounts();
    if (ctx.signal.aborted) return;
    trouble = shared.accountsTrouble;
    const arrived =
      signIn &&
      shared.accounts?.connected.some(
        ({ id, platform, isLost }) => platform === signIn!.network && !isLost && !signIn!.known.includes(id),
      );
    if (arrived) {
      if (busyWith === signIn!.network) busyWith = '';
      signIn = undefined;
      note = t('acc.justConnected');
    }
    paint();
  }

  async function connect(network: string) {
    if (busyWith) return;
    reset();
    busyWith = network;
    paint();
    try {
      const { address, state } = await calls.signInAddress(network);
      if (ctx.signal.aborted) return;
      const wanted = { network, state, known: fineIds(shared.accounts), openedAt: Date.now() };
      if (await openOutside(address)) signIn = wanted;
      else {
        busyWith = '';
        blocked = wanted;
        blockedAddress = address;
      }
    } catch (failure) {
      busyWith = '';
      if (readFailure(failure).status === 402) {
        await read();
        trouble = t('acc.noSlot');
      } else trouble = failureText(failure, t('genericError'));
    }
    paint();
  }
  function reset() {
    trouble = note = blockedAddress = '';
    blocked = undefined;
  }

  /** The same address by the owner's own press, which the browser doesn't block. */
  async function openByHand() {
    if (!blocked || !(await openOutside(blockedAddress))) return;
    signIn = { ...blocked, openedAt: Date.now() };
    busyWith = signIn.network;
    reset();
    paint();
  }

  async function buySlot() {
    if (busyWith) return;
    busyWith = 'slot';
    trouble = '';
    paint();
    try {
      const back = `${ctx.webBase}/content?view=accounts`;
      const address = await calls.accountSlotCheckout(`${back}&slots=success`, back);
      if (ctx.signal.aborted) return;
      checkoutAt = Date.now(); // first, since the owner may be back before the answer is
      if (!(await openOutside(address))) throw new Error('The checkout did not open');
    } catch (failure) {
      checkoutAt = 0;
      busyWith = '';
      trouble = failureText(failure, t('genericError'));
    }
    paint();
  }

  async function disconnect(account: Account) {
    if (busyWith) return;
    busyWith = `off:${account.id}`;
    trouble = '';
    paint();
    try {
      await calls.disconnect(account.id);
      asksAbout = '';
      await read();
    } catch (failure) {
      trouble = failureText(failure, t('genericError'));
    }
    busyWith = '';
    paint();
  }

  async function handBack({ state, network }: SignIn) {
    signIn = undefined;
    if (busyWith === network) busyWith = '';
    if (state) await calls.handBackSignIn(state).catch(() => {}); // the platform ends it by itself, later
    await read();
  }

  ctx.every(
    POLL_MS,
    async () => {
      ticks++;
      if (signIn && Date.now() - signIn.openedAt > PENDING_MS) return handBack(signIn);
      if (checkoutAt && Date.now() - checkoutAt > CHECKOUT_MS) endCheckout();
      if (signIn || ticks % QUIET_TICKS === 0) await read();
    },
    { whileHidden: true },
  );

  function endCheckout() {
    checkoutAt = 0;
    busyWith = '';
    paint();
  }

  ctx.listen(window, 'focus', () => {
    void read();
    if (signIn && busyWith === signIn.network && Date.now() - signIn.openedAt > REAL_RETURN_MS) {
      busyWith = ''; // another can be connected; this one is still watched
      paint();
    }
    if (!checkoutAt) return;
    endCheckout();
    stopBurst();
    let left = BURST.reads;
    stopBurst = ctx.every(BURST.ms, async () => {
      if (--left <= 0) stopBurst();
      await read();
    });
  });

  function usage({ slots, connected }: Accounts): Child {
    const isCounted = !!slots?.isCounted && slots.allowance > 0;
    const u = slots?.used ?? connected.length;
    const bar = isCounted && meter(() => t('acc.meter', { u, a: slots.allowance }));
    if (bar) bar.show(Math.min(100, (u / slots!.allowance) * 100));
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
    const off = button('danger', t('acc.disconnect'), isAsked ? () => disconnect(account) : ask(id));
    off.disabled = isAsked && !!busyWith;
    return h(
      'li.hub-account',
      h('.hub-account-who', accountLine(account, { size: 40 }), isLost && badge(t('acc.reconnect'), 'warn')),
      isAsked && h('p', { role: 'alert' }, t('acc.disconnectAsk', { name })),
      isAsked && button('', t('acc.cancel'), ask('')),
      off,
    );
  }

  const tile = (network: string, mayConnect: boolean) =>
    h(
      'button.hub-connect',
      { type: 'button', disabled: !!busyWith || !mayConnect, onclick: () => connect(network) },
      networkTile(network, { size: 40, title: '' }),
      networkLabel(network),
    );

  function paint() {
    if (ctx.signal.aborted) return;
    const { accounts } = shared;
    const mayConnect = accounts?.slots?.mayConnect !== false;
    const isConnecting = !!busyWith && busyWith !== 'slot' && !busyWith.startsWith('off:');
    const more = MORE.filter((id) => !accounts?.offered.length || accounts.offered.includes(id));
    repaint(body, () => [
      accounts?.isAvailable === false && h('p', t('acc.unavailable')),
      trouble && h('p.failure', { role: 'alert' }, trouble),
      trouble && !accounts && busyButton('ghost', t('retry'), read),
      note && h('p', { role: 'status' }, note),
      !accounts && !trouble && loadingNote(),
      accounts && [
        usage(accounts),
        accounts.connected.length
          ? h('ul.hub-account-list', accounts.connected.map(accountRow))
          : h('p.ns-faint', t('acc.none')),
        accounts.planned.length > 0 &&
          h(
            'ul.hub-account-list',
            accounts.planned.map((account) => {
              const link = button('', t('acc.connect'), () => connect(account.platform));
              link.disabled = !!busyWith || !mayConnect;
              const who = h('.hub-account-who', accountLine(account, { size: 40 }), badge(t('acc.planned')));
              return h('li.hub-account', who, link);
            }),
          ),
        h('h3', t('acc.connect')),
        h(
          '.hub-connects',
          [...MAIN, ...(showsMore ? more : [])].map((network) => tile(network, mayConnect)),
        ),
        more.length > 0 &&
          h(
            'button.ghost',
            {
              type: 'button',
              ariaExpanded: String(showsMore),
              onclick() {
                showsMore = !showsMore;
                paint();
              },
            },
            t(showsMore ? 'acc.less' : 'acc.more'),
          ),
        isConnecting && h('p', { role: 'status' }, t('acc.connecting')),
        blocked &&
          h(
            'p',
            { role: 'alert' },
            t('acc.popupBlocked'),
            ' ',
            button('hub-link', t('acc.openLogin'), openByHand),
          ),
      ],
    ]);
    const price = accounts?.slots?.price;
    repaint(foot, () => {
      if (!accounts || mayConnect) return null;
      const buy = button('primary', undefined, buySlot);
      buy.append(iconEl('plus', 16), price ? t('acc.addSlotPrice', { p: price }) : t('acc.addSlot'));
      buy.disabled = !!busyWith;
      return buy;
    });
    foot.parentElement?.toggleAttribute('hidden', mayConnect);
  }

  const stopHearing = hub.onChange(paint);
  void sheet.closed.then(() => {
    stopHearing();
    leave();
    if (hub.ctx.signal.aborted) return;
    void hub.loadAccounts(); // one may have landed just now
    if (!opened?.staysHere) hub.go({});
  });
  paint();
  void read();
  return sheet;
}
