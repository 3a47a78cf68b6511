/** How an agent works: given a message it yields, one after the other, words of its reply and steps of its work. */
export type Script = (task: Task) => AsyncGenerator<{ say: string } | { step: string }>;

export interface Task {
  message: string;
  computer: OwnersComputer;
  /** Fails when the run is stopped meanwhile, which ends the script. */
  pause(ms: number): Promise<void>;
}

export interface OwnersComputer {
  /** Whether the app there knows how to do this kind of thing. */
  can(kind: string): boolean;
  /** Asks for it and waits for what came of it. */
  ask(kind: string, payload: Record<string, unknown>): Promise<Outcome>;
}

export interface Outcome {
  status: 'completed' | 'failed' | 'denied' | 'cancelled' | 'expired';
  result?: unknown;
  error?: string;
}
