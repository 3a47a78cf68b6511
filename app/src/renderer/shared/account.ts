// Clears what the window knows of an account when it ends: features delete their stored data, then the page reloads.
import { storeChoice, storedChoice } from './stored-choices.ts';

const lastUserKey = 'qv.account';
const openBusinessKey = 'qv.openBusiness';
const clearings: (() => void | Promise<void>)[] = [];
let ending: Promise<void> | undefined;

/** Adds a function that runs when the account ends. `clear` deletes what a feature has stored for the account. */
export function onAccountEnd(clear: () => void | Promise<void>) {
  clearings.push(clear);
}

/** Clears everything and reloads the page. A second call joins the first. */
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

/** Reloads a small window, such as the launcher, when the account ends. It stays open when the main window reloads. */
export function followAccount() {
  window.addEventListener(
    'storage',
    ({ key, oldValue }) => key === lastUserKey && oldValue && location.reload(),
  );
}

/** Tells the small windows that another business was opened, by a change of the storage. */
export function tellBusinessOpened(id: string) {
  storeChoice(openBusinessKey, id);
  storeChoice(openBusinessKey, null);
}

export function onBusinessOpened(hear: () => void) {
  window.addEventListener('storage', ({ key, newValue }) => key === openBusinessKey && newValue && hear());
}

/** Remembers the signed-in account. If it was another one before, returns false, and clears and reloads the page. */
export function noteAccount(userId: string): boolean {
  const last = storedChoice(lastUserKey);
  if (ending || (last && last !== userId)) {
    void clearAndReload();
    return false;
  }
  storeChoice(lastUserKey, userId);
  return true;
}
