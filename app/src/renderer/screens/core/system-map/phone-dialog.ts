// What the phone agent needs before it may call: a phone number that the owner has proven to be theirs, and consent.
import { localTimeZone } from '../../../../shared/zoned-time.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { ownerWaits } from '../../../shared/owner-waits.ts';
import { fill, fmtDate, h, type ScreenContext } from '../../host/index.ts';
import { t } from '../words.ts';
import type { CallRequest, NumberStatus, SystemCalls } from './calls.ts';
import { country, refusalOf, refusalWords } from './phone-refusals.ts';
import { writtenNumber } from './system.ts';
import type { Systems } from './systems.ts';

const FIRST_CHECK_MS = 3000;
const CHECK_MS = 2000;
const ROUNDS = 3;
const BETWEEN_ROUNDS_MS = 1500;
const RINGS_MS = 15_000;

type Step = 'number' | 'confirm' | 'person';

export type PhoneCalls = ReturnType<typeof phoneCalls>;

export function phoneCalls(ctx: ScreenContext, systemCalls: SystemCalls, systems: Systems) {
  const agentName = (id: string) => systems.of(id)?.phone?.name || t('sysPhone');

  /** Shows a step that the owner has to do before a call. `then` repeats the request that needs this step. */
  function dial(id: string, first: Step, then?: () => unknown) {
    const heading = h('span');
    const body = h('div.core-phone');
    const dialog = ctx.dialog({ title: heading, body, class: 'core-phone-dialog' });
    /** A new object for each step, so that the checks of an earlier step end. */
    let shown = {};
    const isShown = (step: object) => step === shown && dialog.node.open;

    function show(title: string, ...content: Parameters<typeof fill>[1][]) {
      shown = {};
      fill(heading, title);
      fill(body, content);
      body.querySelector<HTMLElement>('input, button.primary')?.focus();
      return shown;
    }

    function form(word: string, fields: HTMLElement[], send: () => Promise<unknown>, why = '') {
      const alert = h('p.core-notice', { role: 'alert' }, why);
      const go = h('button.primary', word);
      const node = h('form', fields, go, alert);
      node.onsubmit = (event) => {
        event.preventDefault();
        void whileBusy(go, async () => {
          alert.textContent = '';
          try {
            await send();
          } catch (failure) {
            sayFailed(alert, failure, refusalWords(failure));
          }
        });
      };
      return node;
    }

    const link = (word: string, onclick: () => unknown) =>
      h('button.ghost', { type: 'button', onclick }, word);
    const phoneField = (value = '') =>
      h('input', {
        type: 'tel',
        dir: 'ltr',
        maxLength: 24,
        required: true,
        placeholder: t('phone_number'),
        ariaLabel: t('phone_number'),
        value,
        'data-passing': '',
      });

    function askNumber(value = '', why = '') {
      const field = phoneField(value);
      async function send() {
        const status = await systemCalls.proveNumber(field.value, country(localTimeZone(), ctx.lang));
        if (status.state === 'verified') await proved();
        else askCode(status);
      }
      function buy() {
        dialog.close();
        void ctx.window.openScreen('phone', '/voice-agents?numbers=1');
      }
      show(
        t('numTitle'),
        h('p', t('numWhy', { name: agentName(id) })),
        form(t('numGo'), [field], send, why),
        link(t('numBuy'), buy),
      );
    }

    function askCode({ number, code }: NumberStatus) {
      const written = writtenNumber(number);
      const step = show(
        t('numRinging', { number: `\u2066${written}\u2069` }),
        h('p', t('numType')),
        h(
          'div.core-code',
          { role: 'img', dir: 'ltr', ariaLabel: code },
          [...code].map((digit) => h('b', digit)),
        ),
        h('small.muted', t('numEnglish')),
        link(t('numAgain'), () => askNumber(number)),
      );
      void watch();
      async function watch() {
        for (let wait = FIRST_CHECK_MS; ; wait = CHECK_MS) {
          await ctx.pause(wait);
          if (!isShown(step)) return;
          const status = await systemCalls.numberStatus().catch(() => undefined);
          if (!isShown(step)) return;
          if (!status || status.state === 'calling') continue;
          if (status.state === 'verified' && status.number === number) return void proved();
          return askNumber(number, t('numFailed'));
        }
      }
    }

    async function proved() {
      const step = show(t('numDone'), h('p', { role: 'status' }, h('span.spinner'), t('loading_short')));
      let line = '';
      for (let round = 0; round < ROUNDS; round++) {
        if (round) await ctx.pause(BETWEEN_ROUNDS_MS);
        // reading the business system makes the platform connect the number to the business
        await systemCalls.system(id).catch(() => undefined);
        if (then) break;
        try {
          await systemCalls.callMe(id);
          line = t('numHear', { name: agentName(id) });
          break;
        } catch (failure) {
          line = refusalWords(failure);
          if (refusalOf(failure) !== 'needs_number') break;
        }
      }
      await systems.load(id);
      if (!isShown(step)) return;
      if (systems.of(id)?.phone?.mayCall === false) return askConsent(line);
      if (!then)
        return void show(
          t('numDone'),
          line ? h('p', { role: 'status' }, line) : null,
          h('button.primary', { type: 'button', onclick: dialog.close }, t('close')),
        );
      dialog.close();
      then();
    }

    function askConsent(line = '') {
      const text = t('numConsent', { name: agentName(id) });
      async function send() {
        await systemCalls.consent(id, text);
        dialog.close();
        ctx.toast(t('numAllowed'), 'ok');
        void systems.load(id);
        then?.();
      }
      show(
        t('numAllowTitle'),
        line ? h('p.muted', { role: 'status' }, line) : null,
        h('p', text),
        form(t('numAllow'), [], send),
      );
    }

    function askPerson() {
      const name = h('input', {
        type: 'text',
        dir: 'auto',
        maxLength: 120,
        placeholder: t('callName'),
        ariaLabel: t('callName'),
        'data-passing': '',
      });
      const phone = phoneField();
      const send = async () => {
        if (await callPerson(id, { phone: phone.value, name: name.value.trim() }, true)) dialog.close();
      };
      const from = systems.of(id)?.phone?.callsFrom;
      show(
        t('callSomeone'),
        h('p', t('callWhy', { name: agentName(id) })),
        form(t('callGo'), [name, phone], send),
        from ? h('small.muted', t('callsFrom'), ' ', h('bdi', { dir: 'ltr' }, writtenNumber(from))) : null,
        link(t('numMine'), () => askNumber()),
      );
    }

    ({ number: askNumber, confirm: askConsent, person: askPerson })[first]();
  }

  async function callMe(id: string, button: HTMLElement) {
    if (button.ariaBusy === 'true') return;
    button.ariaBusy = 'true';
    const hasWaited = ownerWaits();
    const free = () => void (button.ariaBusy = null);
    try {
      await systemCalls.callMe(id);
      ctx.toast(t('sysCalling'), 'ok');
      ctx.later(RINGS_MS, free);
    } catch (failure) {
      free();
      const needsNumber = ['needs_number', 'no_verified_phone'].includes(refusalOf(failure) ?? '');
      if (needsNumber && hasWaited()) dial(id, 'number');
      else ctx.toastFailure(failure, refusalWords(failure));
    }
  }

  /**
   * True if the call was requested, or if the owner is now asked for what the call needs. With `isInForm`, other
   * failures are thrown, for the form to show.
   */
  async function callPerson(id: string, request: CallRequest, isInForm = false): Promise<boolean> {
    const hasWaited = ownerWaits();
    try {
      const { isLater, at } = await systemCalls.call(id, request);
      const when = fmtDate(at, { weekday: 'long', hour: '2-digit', minute: '2-digit' });
      ctx.toast(isLater && at ? t('callLater', { when }) : t('callGoing'), 'ok');
      void systems.load(id);
      return true;
    } catch (failure) {
      const missing = { needs_number: 'number', confirm_calls: 'confirm' }[refusalOf(failure) as string];
      if (missing && hasWaited()) {
        dial(id, missing as Step, () => callPerson(id, request));
        return true;
      }
      if (isInForm) throw failure;
      ctx.toastFailure(failure, refusalWords(failure));
      return false;
    }
  }

  return { dial, callMe, callPerson };
}
