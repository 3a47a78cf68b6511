// Where the page runs and what its address asks for. Read once at the start.
import type { QvDesktop } from '../../../shared/records/team.ts';

const { search = '', hostname = '' } = globalThis.location ?? {};
export const QS = new URLSearchParams(search);

/** The app's functions for this page; undefined on the platform's site. */
export const desktop = (globalThis as { qvDesktop?: QvDesktop }).qvDesktop;

/** A parameter of the address; empty if it doesn't match `form`. */
export const fromAddress = (key: string, form: RegExp) => {
  const value = QS.get(key) ?? '';
  return form.test(value) ? value : '';
};

/** Id of the owner's computer, sent with every command. */
export const DESKTOP_DEVICE = fromAddress('desktop_device', /^[\w-]{4,80}$/);

export const IS_LOCAL = ['localhost', '127.0.0.1', '[::1]', '::1'].includes(hostname);

/** Name of a stored data file that replaces the platform. Always empty unless the page is served by this computer. */
export const FIXTURE = IS_LOCAL ? fromAddress('fixture', /^[\w-][\w.-]{0,79}\.json$/) : '';

/** True in the demo: the owner's real agents seem to carry out scripted commands, but nothing is sent. */
export const DEMO = QS.get('demo') === '1';

/** How many agents of the data file to show; 0 for all. */
export const TAKE = FIXTURE ? Math.max(0, Number.parseInt(QS.get('take') ?? '', 10) || 0) : 0;

/** Whether to load agents' pictures. With a data file, which doesn't contain them, only if `avatars=1` asks for it. */
export const AVATARS = !FIXTURE || QS.get('avatars') === '1';

/** True if the page shows scripted or recorded commands, and neither sends commands nor reads conversations. */
export const convLocal = () => DEMO || FIXTURE !== '';

/** `on` is true while the system is set to reduce motion. */
export const RM = { on: globalThis.matchMedia?.('(prefers-reduced-motion: reduce)').matches ?? false };

export const THEME_KEY = 'qve2_studio_theme';
