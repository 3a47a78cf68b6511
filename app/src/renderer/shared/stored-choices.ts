// The owner's small choices that outlive the page. Storage may be full or refused; the window then works without it.

/** Before the keys of the screens' remembered answers, which can all be read again. */
export const ANSWERS_PREFIX = 'ns:';

/** Before the keys of what the making screens open next. They name things of one account. */
export const MAKING_PREFIX = 'ck:';

/** Among them, what is kept under the account's own id and so outlives a sign-out. */
export const OWNED_PREFIX = 'ck:workroom:';

/** Before the keys of what the owner has begun and nobody has taken yet. */
export const WORK_PREFIX = 'typed:work|';

/** Before those keys, and before others that earlier versions had for the same. */
export const TYPED_PREFIX = 'typed:';

/** Of what the Core and the calls with a voice model come back to. */
export const CORE_PREFIXES = ['core.conversation:', 'core.mission:', 'core-work', 'qv_voice_build:'];

export function storedChoice(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function choicesWith(prefix: string): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(prefix));
  } catch {
    return []; // a refused storage holds no choices
  }
}

export function forgetChoices(prefix: string, { but = '' } = {}) {
  for (const key of choicesWith(prefix)) if (!(but && key.startsWith(but))) localStorage.removeItem(key);
}

/** `null` forgets the choice. */
export function storeChoice(key: string, value: string | null) {
  try {
    if (value === null) localStorage.removeItem(key);
    else storeWithRoomMade(key, value);
  } catch {
    // the choice holds until the page closes
  }
}

/** Unlike a choice, it fails when nothing was stored. Remembered answers make room: they can all be read again. */
export function storeWithRoomMade(key: string, value: string) {
  try {
    localStorage.setItem(key, value);
  } catch {
    forgetChoices(ANSWERS_PREFIX);
    localStorage.setItem(key, value);
  }
}
