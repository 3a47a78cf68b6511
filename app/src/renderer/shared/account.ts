// When the owner signs out or another account signs in, features delete what they stored, then the page reloads.
import { storeChoice, storedChoice } from './stored-choices.ts';

const lastUserKey = 'qv.account';
const openBusinessKey = 'qv.openBusiness';
const clearings: (() => void | Promise<void>)[] = [];
let ending: Promise<void> | undefined;

/** `clear` deletes what a feature has stored for the account. It's called when the account is signed out. */
export function onAccountEnd(clear: () => void | Promise<void>) {
  clearings.push(clear);
}

/** Deletes everything stored for the account, then reloads the page. A second call returns the same promise. */
export function clearAndReload(): Promise<void> {
  return (ending ??= clearPage());
}

async function clearPage() {
  storeChoice(lastUserKey, null);
  for (const done of await Promise.allSettled(clearings.map(async (clear) => clear()))) {
    if (done.status === 'rejected')
      console.error('Something of the last account was not cleared', done.reason);
  }
  location.reload();
}

/** For small windows, such as the launcher: reloads them at a sign-out, which itself reloads only the main window. */
export function followAccount() {
  window.addEventListener(
    'storage',
    ({ key, oldValue }) => key === lastUserKey && oldValue && location.reload(),
  );
}

/** Tells the small windows that another business was opened. They hear it through the browser's `storage` event. */
export function tellBusinessOpened(id: string) {
  storeChoice(openBusinessKey, id);
  storeChoice(openBusinessKey, null);
}

export function onBusinessOpened(hear: () => void) {
  window.addEventListener('storage', ({ key, newValue }) => key === openBusinessKey && newValue && hear());
}

/** Remembers the signed-in account. False if an earlier sign-in must be cleared first: the page then reloads. */
export function noteAccount(userId: string): boolean {
  const last = storedChoice(lastUserKey);
  if (ending || (last && last !== userId)) {
    void clearAndReload();
    return false;
  }
  storeChoice(lastUserKey, userId);
  return true;
}
