// What one opened conversation holds, and what its parts work with.
import type { lifeOf } from '../../host/index.ts';
import type { RoomEvent } from '../model/room-event.ts';
import type { WorkCard } from '../model/work-cards.ts';
import type { Room } from '../room.ts';
import type { Summary } from '../routes.ts';
import type { Message } from './messages.ts';
import type { Workspace } from './workspace.ts';

/** What the agent is saying, until the platform has it as a message. */
export interface Reply {
  id: string;
  runId: string;
  text: string;
  isGrowing: boolean;
}

export interface ConversationState {
  /** Empty until the platform has named a new one. */
  id: string;
  messages: Message[];
  cards: WorkCard[];
  /** What the agent is saying, by stream. */
  replies: Map<string, Reply>;
  workspace?: Workspace;
  isLoading: boolean;
  /** Why it couldn't be read or followed. */
  trouble: string;
  /** Messages whose answer hasn't come. */
  pending: number;
  /** Since when the owner has waited for an answer; 0 while nothing is under way. */
  busySince: number;
}

/** What its parts work with. */
export interface Core {
  room: Room;
  state: ConversationState;
  life: ReturnType<typeof lifeOf>;
  signal: AbortSignal;
  /** The same promise, but one that never settles once the conversation was left: what waits for it ends there. */
  wanted<Answer>(answer: Promise<Answer>): Promise<Answer>;
  pause(ms: number): Promise<void>;
  changed(): void;
  /** Each event changes the cards once, however often it comes. */
  takeEvents(events: RoomEvent[]): void;
  changeCard(id: string, change: Partial<WorkCard>): void;
  takeMessages(messages: Message[]): void;
  /** Reads it again. Answers whether that worked. */
  read(): Promise<boolean>;
  /** `read` in a moment, once for all who ask meanwhile. */
  readSoon(): void;
  /** The platform has said which conversation this is. */
  named(summary: Summary | undefined): void;
}
