// The state of one open conversation, and the functions that its modules share.
import type { lifeOf } from '../../host/index.ts';
import type { RoomEvent } from '../model/room-event.ts';
import type { WorkCard } from '../model/work-cards.ts';
import type { Room } from '../room.ts';
import type { Summary } from '../routes.ts';
import type { Message } from './messages.ts';
import type { Workspace } from './workspace.ts';

/** A reply that is being written, until the platform stores it as a message. */
export interface Reply {
  id: string;
  runId: string;
  text: string;
  isGrowing: boolean;
}

export interface ConversationState {
  /** The conversation's id. Empty for a new conversation until the platform has named it. */
  id: string;
  messages: Message[];
  cards: WorkCard[];
  /** The replies being written, by `Reply.id`. */
  replies: Map<string, Reply>;
  workspace?: Workspace;
  isLoading: boolean;
  /** Why the conversation couldn't be read or followed. */
  trouble: string;
  /** How many messages are being sent. */
  pending: number;
  /** When the owner began to wait for the agent's answer; 0 while no answer is on its way. */
  busySince: number;
}

/** What the parts of a conversation share. */
export interface Core {
  room: Room;
  state: ConversationState;
  life: ReturnType<typeof lifeOf>;
  signal: AbortSignal;
  /** Returns a promise that never settles once the conversation was left, so that the waiting code simply stops. */
  whileOpen<Answer>(answer: Promise<Answer>): Promise<Answer>;
  pause(ms: number): Promise<void>;
  changed(): void;
  /** Applies events to the cards. An event that arrives again is ignored. */
  takeEvents(events: RoomEvent[]): void;
  changeCard(id: string, change: Partial<WorkCard>): void;
  takeMessages(messages: Message[]): void;
  /** Reads the conversation again. Returns whether that worked. */
  read(): Promise<boolean>;
  /** Reads the conversation after a short delay. Further calls during the delay cause no other read. */
  readSoon(): void;
  /** Takes over the conversation's id and title from the platform's answer. */
  named(summary: Summary | undefined): void;
}
