// What the owner does in the browser: signing in at another service, paying, giving consent. The app gets an address
// for each errand, but there is no page behind it. An errand is ended on the practice platform's control page, by a
// test, or by itself.
import { randomUUID } from 'node:crypto';
import { html, onPress } from '../server/page.ts';

interface Errand {
  place: 'sign-in' | 'checkout' | 'billing-portal' | 'consent' | 'domain-records';
  /** What the errand is about, such as the provider or the name of a plan. */
  what: string;
  /** `given` is what the owner typed in the browser, such as the name of the account. */
  finish(given?: string): void;
  /** The owner refused, or the payment failed. Not called if the page is only left open. */
  refuse?(): void;
  /** Finishes by itself after this many milliseconds. */
  endsAfter?: number;
}

interface OpenErrand extends Errand {
  id: string;
}

export type Errands = ReturnType<typeof openErrands>;

export function openErrands() {
  const open = new Map<string, OpenErrand>();
  let hasEnded = false;
  let usualEnd: number | undefined;

  function take(id: string) {
    const errand = open.get(id);
    open.delete(id);
    return errand;
  }

  const latest = (place: string, what?: string) =>
    [...open.values()].findLast((one) => one.place === place && (what === undefined || one.what === what));

  function end(way: 'finish' | 'refuse', place: string, what?: string, given?: string) {
    const errand = latest(place, what);
    if (errand) take(errand.id)?.[way]?.(given);
    return !!errand;
  }

  return {
    /** Begins an errand and returns the address for the app to open. */
    begin(errand: Errand) {
      const id = randomUUID();
      open.set(id, { ...errand, id });
      const ms = errand.endsAfter ?? usualEnd;
      if (ms !== undefined) setTimeout(() => hasEnded || take(id)?.finish(), ms).unref();
      return `https://${errand.place}.practice.example/${encodeURIComponent(errand.what)}`;
    },
    /** Finishes the latest errand at this place. False if there is none. */
    finish: (place: Errand['place'], what?: string, given?: string) => end('finish', place, what, given),
    refuse: (place: Errand['place'], what?: string) => end('refuse', place, what),
    /** Errands that begin from now on finish by themselves after this time, unless they have their own `endsAfter`. */
    endThemselves: (ms: number | undefined) => void (usualEnd = ms),
    /** The time after which errands finish by themselves. Undefined if they don't, as in tests. */
    endThemselvesAfter: () => usualEnd,
    end: () => void (hasEnded = true),
    routes: {
      'POST /control/finish-errand': onPress(({ id = '', given }) => take(id)?.finish(given || undefined)),
      'POST /control/refuse-errand': onPress(({ id = '' }) => take(id)?.refuse?.()),
      'POST /control/errands': onPress(({ seconds, leave }) => {
        usualEnd = seconds && !leave ? Number(seconds) * 1000 : undefined;
      }),
    },
    section() {
      const rows = [...open.values()].map(
        ({ id, place, what }) => html`
          <form method="post" action="/control/finish-errand">
            ${place} <b>${what}</b>
            <label>Account <input name="given" placeholder="New account" /></label>
            <button name="id" value="${id}">Finish</button>
            <button name="id" value="${id}" formaction="/control/refuse-errand">Refuse</button>
          </form>
        `,
      );
      return html`
        <h2>In the browser</h2>
        <p>
          Sign-ins, payments, consents, and the records of a domain. The link that the app opens is a
          placeholder; finish it here.
        </p>
        ${rows.length ? rows : 'None is open.'}
        <form method="post" action="/control/errands">
          <label
            >Finish them after
            <input name="seconds" type="number" min="1" value="${usualEnd ? String(usualEnd / 1000) : ''}" />
            seconds</label
          >
          <button>Save</button>
          <button name="leave" value="yes">Leave them open</button>
        </form>
      `;
    },
  };
}
