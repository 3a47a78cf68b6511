// What the written conversation needs of the parts that speak and listen.

/** Messages that are sent to the live conversation. */
export type LiveMessage =
  { type: 'text'; text: string } | { type: 'team_answer'; text: string; failed: boolean; waiting?: true };

export interface Voice {
  /** Reads the opening of an answer aloud, if the owner wants that. */
  speak(text: string): void;
  /** Silences whatever is being read aloud. */
  quiet(): void;
  /** Whether a live conversation is open, or being opened. */
  isLive(): boolean;
  /** Whether the live conversation is connected, so that `tell` reaches it. */
  isReady(): boolean;
  tell(message: LiveMessage): void;
}
