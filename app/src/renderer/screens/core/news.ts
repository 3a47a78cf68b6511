// The events of the Core, raised by its parts. `index.ts` connects the listeners once all parts exist.
import { listeners } from '../../shared/listeners.ts';
import type { Card } from './board/card.ts';
import type { Product } from './results/products.ts';
import type { Approval } from './routes.ts';
import type { Member } from './member.ts';

/** What the agent manager, or the voice conversation with it, does at the moment. */
export type Mode =
  | 'loading'
  | 'idle'
  | 'error'
  | 'thinking'
  | 'delegating'
  | 'answering'
  | 'transcribing'
  | 'listening'
  | 'hearing'
  | 'connecting';

/** What the large view should show. The view grows out of the element `from`. */
export type Wanted =
  | { of: 'link'; address: string; from: HTMLElement }
  | { of: 'agent'; member: Member; from: HTMLElement }
  | { of: 'card'; card: Card; from: HTMLElement }
  | { of: 'product'; product: Product; from?: HTMLElement }
  | { of: 'system'; id: string };

export type CoreNews = ReturnType<typeof coreNews>;

export const coreNews = () => ({
  /** Something on the screen has changed and has to be drawn again. */
  changed: listeners(),
  wanted: listeners<Wanted>(),
  /** Raised also if the mode is the same as before. */
  modeChanged: listeners<Mode>(),
  /** An answer has joined the conversation. */
  answered: listeners(),
  /** The platform has accepted the owner's decision. The work goes on in `run`, which may be the run that asked. */
  decided: listeners<{ approval: Approval; yes: boolean; run: string }>(),
  /** The agents' faces have moved on the screen, or look different. */
  placed: listeners(),
  /** The owner has spoken a request. The log shows it as `shown`; a live conversation (`isLive`) logs it by itself. */
  spoken: listeners<{ text: string; shown?: string; isLive?: boolean }>(),
  /** Whether the owner is being recorded, and so can't write. */
  recording: listeners<boolean>(),
  /** A run has planned to build a business system (a page, posts and a phone agent that bring customers). */
  systemNamed: listeners(),
  /** The agents have finished the business system with this id. */
  systemDone: listeners<string>(),
  /** The owner has left the conversation, so that views that belong to it have to close. */
  left: listeners(),
});
