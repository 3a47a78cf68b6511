// The row that is shown while the owner signs in or pays in the browser, and how this wait ends.
import { busyButton } from '../../controls/busy-button.ts';
import type { OAuthAttempt } from '../../../shared/records/connection.ts';
import { errorText, fill, h, type ScreenContext } from '../host/index.ts';
import { status } from '../kits/account/index.ts';
import { t } from './words.ts';

/**
 * Makes a tab's row for the sign-in or payment that it waits for. All tabs share `awaited`, the sign-in or payment that
 * was begun last. Only this one is checked when the owner returns to the window.
 */
export function signInWait(
  ctx: ScreenContext,
  line: HTMLElement,
  awaited: { wait?: object },
  reload: () => unknown,
) {
  const { whenConnected, checkSignIn, cancelSignIn, signInWords } = ctx.window.signIns;
  const node = h('div');
  let current: { attemptId?: string } | undefined;

  function open(
    wait: { attemptId?: string },
    cancel: () => Promise<unknown>,
    words = t('acc_channels_waiting'),
  ) {
    current = awaited.wait = wait;
    status(line);
    const check = busyButton('', t('request_check_now'), () => lookAgain(wait));
    const stop = busyButton('ghost', t('cancel'), async () => {
      await cancel().catch(() => {}); // stop waiting even if the platform couldn't cancel the sign-in
      end(wait);
      await reload();
    });
    fill(
      node,
      h('.conn-wait.ns-row', { role: 'status' }, h('span.spinner'), h('p.ns-grow', words), check, stop),
    );
  }

  function end(wait: object) {
    if (awaited.wait === wait) awaited.wait = undefined;
    if (current !== wait) return;
    current = undefined;
    fill(node);
  }

  async function lookAgain(wait: { attemptId?: string }) {
    if (wait.attemptId) await checkSignIn(wait.attemptId);
    else end(wait);
    if (!ctx.signal.aborted) await reload();
  }

  ctx.whenOutdated((hasReturned) => {
    if (hasReturned && current && awaited.wait === current) void lookAgain(current);
  });

  function follow(attempt: OAuthAttempt, service: string) {
    const { attempt_id: attemptId, status: state } = attempt;
    const wait = { attemptId };
    function ended(latest: OAuthAttempt) {
      if (ctx.signal.aborted) return;
      end(wait);
      if (latest.status === 'connected') ctx.toast(t('connectorsCard.oauthConnectedAny'), 'ok');
      else status(line, signInWords(latest, service), latest.status === 'cancelled' ? '' : 'error');
      void reload();
    }
    if (state !== 'waiting' && state !== 'opening')
      return status(line, signInWords(attempt, service), 'error');
    open(wait, () => cancelSignIn(attemptId));
    whenConnected(attemptId, ended, ended);
  }

  return {
    node,
    /** For a sign-in whose progress the app can't follow: the wait ends when the owner returns to the window. */
    begin: (cancel: () => Promise<unknown> = () => Promise.resolve()) => open({}, cancel),
    beginPayment: () => open({}, () => Promise.resolve(), t('acc_channels_paying')),
    /** A sign-in that the main process starts and verifies. */
    async signIn(provider: string, service: string, input = '') {
      status(line);
      try {
        const attempt = await ctx.qv2.connectOauth(provider, input);
        if (!ctx.signal.aborted) follow(attempt, service);
      } catch (failure) {
        status(line, errorText(failure, t('connect_failed')), 'error', failure);
      }
    },
  };
}
