// Connects and disconnects accounts, and sells slots for more of them. The owner signs in and pays in the browser, so
// the accounts are read again and again until the result shows.
import { qv2 } from '../../../shared/qv2.ts';
import { isWebAddress } from '../../../../shared/web-address.ts';
import { untilSignedIn } from '../../../shared/signed-out.ts';
import { paymentPage, readFailure, type ScreenContext } from '../../host/index.ts';
import { failureText } from '../../kits/social/index.ts';
import type { Hub } from '../hub.ts';
import type { Account } from '../post-records.ts';
import { t } from '../words.ts';

const POLL_MS = 3000;
const QUIET_TICKS = 10;
const SIGN_IN_MS = 15 * 60_000;
const CHECKOUT_MS = 10 * 60_000;
const BURST = { reads: 5, ms: 1800 };
/** Until this long after opening the browser, a focused window doesn't mean that the owner has come back from it. */
const REAL_RETURN_MS = 1500;

interface SignIn {
  network: string;
  /** The platform's id of this sign-in, which is sent back at its end. */
  state: string;
  /** The ids of the accounts that already worked before the sign-in. */
  known: string[];
  openedAt: number;
}

/** Opens an address in the owner's browser. Returns whether that worked. */
const openOutside = async (address: string) =>
  isWebAddress(address) && (await qv2.openExternal(address).catch(() => undefined))?.ok === true;

export function connecting(ctx: ScreenContext, hub: Hub, changed: () => void) {
  const { calls, state: shared } = hub;
  const state = {
    /** What the sheet is busy with: the network of a sign-in, or "off:" and the id of a disconnecting account. */
    busyWith: '',
    trouble: '',
    note: '',
    /** The sign-in for which the browser didn't open. */
    blocked: undefined as (SignIn & { address: string }) | undefined,
  };
  /** The sign-in that is watched until its account shows up, even if the owner does something else meanwhile. */
  let signIn: SignIn | undefined;
  /** When the owner went to pay. Undefined before the first time, 0 once they are back. */
  let checkoutAt: number | undefined;
  let ticks = 0;
  let stopBurst = () => {};

  function change(next: Partial<typeof state>) {
    Object.assign(state, next);
    changed();
  }
  function fail(failure: unknown) {
    const trouble = failureText(failure, t('genericError'));
    change({ trouble });
    untilSignedIn(failure, () => state.trouble === trouble && change({ trouble: '' }));
  }
  const payment = paymentPage(ctx, 'account slots', {
    changed,
    opened() {
      // undefined if the owner chose to pay before this sheet was opened, and the payment page came only afterwards
      checkoutAt ??= Date.now();
      changed();
    },
    failed: (failure) => fail(failure),
  });
  const isBusy = () => !!state.busyWith || !!checkoutAt || payment.isOpening();

  const fine = () => shared.accounts?.connected.filter(({ isLost }) => !isLost) ?? [];
  const isSigningIn = () => !!signIn && state.busyWith === signIn.network;

  async function read() {
    await hub.loadAccounts();
    if (ctx.signal.aborted) return;
    const isThere = fine().some(
      ({ id, platform }) => platform === signIn?.network && !signIn.known.includes(id),
    );
    if (isThere) endSignIn(t('acc.justConnected'));
    change({ trouble: shared.accountsTrouble });
  }

  function endSignIn(note = state.note) {
    Object.assign(state, { note, busyWith: isSigningIn() ? '' : state.busyWith });
    signIn = undefined;
  }
  function endCheckout() {
    checkoutAt = 0;
    changed();
  }

  ctx.every(
    POLL_MS,
    async () => {
      ticks++;
      if (signIn && Date.now() - signIn.openedAt > SIGN_IN_MS) {
        const { state: old } = signIn;
        endSignIn();
        if (old) await calls.handBackSignIn(old).catch(() => {}); // the platform also ends it by itself
        return read();
      }
      if (checkoutAt && Date.now() - checkoutAt > CHECKOUT_MS) endCheckout();
      if (signIn || ticks % QUIET_TICKS === 0) await read();
    },
    { whileHidden: true },
  );

  return {
    /** Callers must only read the state. */
    state,
    isBusy,
    isConnecting: () => !!state.busyWith && !state.busyWith.startsWith('off:'),
    read,

    async connect(network: string) {
      if (isBusy()) return;
      change({ busyWith: network, trouble: '', note: '', blocked: undefined });
      try {
        const { address, state: name } = await calls.signInAddress(network);
        if (ctx.signal.aborted) return;
        const wanted = { network, state: name, known: fine().map(({ id }) => id), openedAt: Date.now() };
        if (await openOutside(address)) signIn = wanted;
        else change({ busyWith: '', blocked: { ...wanted, address } });
      } catch (failure) {
        state.busyWith = '';
        const hasNoPlace = readFailure(failure).status === 402;
        if (hasNoPlace) await read();
        if (hasNoPlace) change({ trouble: t('acc.noSlot') });
        else fail(failure);
      }
    },
    /** Tries again to open the browser for the sign-in in `blocked`, when the owner presses the button for it. */
    async openByHand() {
      const { blocked } = state;
      if (!blocked || !(await openOutside(blocked.address))) return;
      signIn = { ...blocked, openedAt: Date.now() };
      change({ busyWith: signIn.network, trouble: '', note: '', blocked: undefined });
    },

    async buySlot() {
      if (isBusy()) return;
      change({ trouble: '' });
      const back = `${ctx.webBase}/content?view=accounts`;
      await payment.open(
        '1',
        () => calls.accountSlotCheckout(`${back}&slots=success`, back),
        async (address) => {
          checkoutAt = Date.now(); // set first, since the owner may be back before the browser has answered
          if (await openOutside(address)) return;
          checkoutAt = 0;
          throw new Error(t('genericError'));
        },
      );
    },

    /** Returns whether the account was disconnected. */
    async disconnect({ id }: Account): Promise<boolean> {
      if (isBusy()) return false;
      change({ busyWith: `off:${id}`, trouble: '' });
      try {
        await calls.disconnect(id);
      } catch (failure) {
        state.busyWith = '';
        fail(failure);
        return false;
      }
      await read();
      change({ busyWith: '' });
      return true;
    },

    /** Call this when the owner is back at this window. */
    returned() {
      void read();
      // another account can be connected now, while this sign-in is still watched
      if (isSigningIn() && Date.now() - signIn!.openedAt > REAL_RETURN_MS) change({ busyWith: '' });
      if (!checkoutAt) return;
      endCheckout();
      stopBurst();
      let left = BURST.reads;
      stopBurst = ctx.every(BURST.ms, async () => {
        if (--left <= 0) stopBurst();
        await read();
      });
    },
  };
}
