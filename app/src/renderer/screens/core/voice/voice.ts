// What the conversation needs of the Core's voice.

/** What goes up on the live socket. */
export type LiveMessage =
  { type: 'text'; text: string } | { type: 'team_answer'; text: string; failed: boolean; waiting?: true };

export interface Voice {
  /** Says the opening of an answer, if the owner wants that. */
  speak(text: string): void;
  /** Silences whatever is being said. */
  quiet(): void;
  /** A live conversation is open, or being opened. */
  isLive(): boolean;
  /** It hears what it is told. */
  isReady(): boolean;
  tell(message: LiveMessage): void;
}
