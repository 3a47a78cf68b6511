// The owner's small choices in the browser's storage. If the storage is unavailable, the window works without it.
import { parsed } from '../../shared/json-text.ts';

/** Prefix of the keys for the platform's answers that screens store. All of them can be requested again. */
export const ANSWERS_PREFIX = 'ns:';

/**
 * Prefix of the keys for the app that the screen "App builder" opens next, and for the conversation that "Build room"
 * opens next. Most are deleted at a sign-out.
 */
export const MAKING_PREFIX = 'ck:';

/** Prefix of the `MAKING_PREFIX` keys that contain the account's id, and therefore survive a sign-out. */
export const OWNED_PREFIX = 'ck:workroom:';

/** Prefix of the keys for the owner's unsaved work. */
export const WORK_PREFIX = 'typed:work|';

/** Prefix of all keys for unsaved work, including those of earlier versions. */
export const TYPED_PREFIX = 'typed:';

/** Prefixes of the keys for conversations that the screen "Core" and voice calls return to. */
export const CORE_PREFIXES = ['core.conversation:', 'core.mission:', 'core-work', 'qv_voice_build:'];

export function storedChoice(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** A choice that was stored as JSON. Undefined if there is none, or if another version has written it differently. */
export const storedValue = (key: string): unknown => parsed(storedChoice(key) ?? '');

export function storedList<Item>(key: string): Item[] {
  const list = storedValue(key);
  return Array.isArray(list) ? list : [];
}

export function choicesWith(prefix: string): string[] {
  try {
    return Object.keys(localStorage).filter((key) => key.startsWith(prefix));
  } catch {
    return []; // an unavailable storage holds no choices
  }
}

export function forgetChoices(prefix: string, { but = '' } = {}) {
  for (const key of choicesWith(prefix)) if (!(but && key.startsWith(but))) localStorage.removeItem(key);
}

/** Stores a choice. `null` deletes the stored one. */
export function storeChoice(key: string, value: string | null) {
  try {
    if (value === null) localStorage.removeItem(key);
    else storeWithRoomMade(key, value);
  } catch {
    // the choice still applies until the page closes
  }
}

/** Like `storeChoice`, but throws if it can't store. If the storage is full, cached answers are deleted first. */
export function storeWithRoomMade(key: string, value: string) {
  try {
    localStorage.setItem(key, value);
  } catch {
    forgetChoices(ANSWERS_PREFIX);
    localStorage.setItem(key, value);
  }
}
