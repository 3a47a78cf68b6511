// What the window knows of an account ends with it: features clear what outlives the page, then the page starts anew.
import { storeChoice, storedChoice } from './stored-choices.ts';

const lastUserKey = 'qv.account';
const openBusinessKey = 'qv.openBusiness';
const clearings: (() => void | Promise<void>)[] = [];
let ending: Promise<void> | undefined;

/** `clear` removes what a feature keeps of the account in the page's storage. */
export function onAccountEnd(clear: () => void | Promise<void>) {
  clearings.push(clear);
}

/** A second call while the first still runs adds nothing. */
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

/** For a small window that outlives the main one's page: it starts anew when the account ends there. */
export function followAccount() {
  window.addEventListener(
    'storage',
    ({ key, oldValue }) => key === lastUserKey && oldValue && location.reload(),
  );
}

/** Small windows hear that another business is open, and nothing stays stored. */
export function tellBusinessOpened(id: string) {
  storeChoice(openBusinessKey, id);
  storeChoice(openBusinessKey, null);
}

export function onBusinessOpened(hear: () => void) {
  window.addEventListener('storage', ({ key, newValue }) => key === openBusinessKey && newValue && hear());
}

/** Before the main view opens: true when it may. Another account than the last one gets a fresh page first. */
export function noteAccount(userId: string): boolean {
  const last = storedChoice(lastUserKey);
  if (ending || (last && last !== userId)) {
    void clearAndReload();
    return false;
  }
  storeChoice(lastUserKey, userId);
  return true;
}
