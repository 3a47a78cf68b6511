// Where the page runs and what its address asks for. Settled before anything else and never changed.
import type { QvDesktop } from '../../../shared/records/team.ts';

const { search = '', hostname = '' } = globalThis.location ?? {};
export const QS = new URLSearchParams(search);

/** Present in the app, missing on the platform's site. */
export const desktop = (globalThis as { qvDesktop?: QvDesktop }).qvDesktop;

/** What the address names under `key`, if it has the expected form. */
export const fromAddress = (key: string, form: RegExp) => {
  const value = QS.get(key) ?? '';
  return form.test(value) ? value : '';
};

/** The computer that the owner sits at. It goes with every command. */
export const DESKTOP_DEVICE = fromAddress('desktop_device', /^[\w-]{4,80}$/);

export const IS_LOCAL = ['localhost', '127.0.0.1', '[::1]', '::1'].includes(hostname);

/** A stored data file that is played in place of the platform. */
export const FIXTURE = IS_LOCAL ? fromAddress('fixture', /^[\w-][\w.-]{0,79}\.json$/) : '';

/** Scripted commands on the real agents: nothing is sent. */
export const DEMO = QS.get('demo') === '1';

/** How many agents of the data file are shown; 0 for all. */
export const TAKE = FIXTURE ? Math.max(0, Number.parseInt(QS.get('take') ?? '', 10) || 0) : 0;

/** Agents' pictures. The data file comes without any. */
export const AVATARS = !FIXTURE || QS.get('avatars') === '1';

/** Commands are played here, and conversations are made of what was played. */
export const convLocal = () => DEMO || FIXTURE !== '';

/** On while the system asks for less motion. */
export const RM = { on: globalThis.matchMedia?.('(prefers-reduced-motion: reduce)').matches ?? false };

export const THEME_KEY = 'qve2_studio_theme';
