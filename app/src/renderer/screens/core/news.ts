// What happens in the Core. Its parts tell it here; who hears it is said in `index.ts`, once all of them are made.
import { listeners } from '../../shared/listeners.ts';
import type { Card } from './board/card.ts';
import type { Product } from './results/products.ts';
import type { Approval } from './routes.ts';
import type { Member } from './member.ts';

/** What the Core does at the moment. */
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

/** What is to be seen large. Its view grows out of `from`. */
export type Wanted =
  | { of: 'link'; address: string; from: HTMLElement }
  | { of: 'agent'; member: Member; from: HTMLElement }
  | { of: 'card'; card: Card; from: HTMLElement }
  | { of: 'product'; product: Product; from?: HTMLElement }
  | { of: 'system'; id: string };

export type CoreNews = ReturnType<typeof coreNews>;

export const coreNews = () => ({
  /** Something that is shown may look different now. */
  changed: listeners(),
  wanted: listeners<Wanted>(),
  /** Also told when the mode is entered again. */
  modeChanged: listeners<Mode>(),
  /** An answer has joined the conversation. */
  answered: listeners(),
  /** The platform has taken a decision of the owner's. The work goes on in `run`, which may be the one that asked. */
  decided: listeners<{ approval: Approval; yes: boolean; run: string }>(),
  /** The agents stand elsewhere, or look different. */
  placed: listeners(),
  /** The owner spoke. `shown` is how it was said; a live conversation shows its words itself. */
  spoken: listeners<{ text: string; shown?: string; isLive?: boolean }>(),
  /** The recorder hears the owner, who can't write meanwhile. */
  recording: listeners<boolean>(),
  /** A run tells of a business system. */
  systemNamed: listeners(),
  /** All that belongs to this business system is done. */
  systemDone: listeners<string>(),
  /** The conversation is left, and what belongs to it closes. */
  left: listeners(),
});
