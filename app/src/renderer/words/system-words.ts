import type { WordKey } from './lookup.ts';

type NamesWindows = 'theme_desc' | 'theme_system' | 'set_notify_desktop_desc';

/** These texts name Windows. On other systems a variant says "the system". */
export function onThisSystem(key: NamesWindows): WordKey {
  return navigator.platform.startsWith('Win') ? key : `${key}_elsewhere`;
}
