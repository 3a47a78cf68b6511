import type { ChangeSummary, NextStep } from '../../app/src/shared/records/chat.ts';

/** How an agent works: given a message it yields, one after the other, words of its reply and steps of its work. */
export type Script = (task: Task) => AsyncGenerator<Move>;

export type Move =
  | Speech
  /** Lasts until the next move. */
  | { step: string; local?: { kind: string; subject: string }; fails?: boolean; change?: ChangeSummary }
  /** Names the steps that follow. */
  | { stepNote: string }
  | { thought: string; ms: number }
  /** Closes the turn. With `afterMs` no event tells of it: it appears in the stored reply that much later. */
  | { nextStep: NextStep; afterMs?: number }
  /** That much later the platform starts a run of its own in the conversation. */
  | { later: Script; afterMs: number }
  | { plan: Plan }
  /** Goes into the list of what the conversation made. */
  | { made: Made }
  /** The run pauses for so many milliseconds and stays the conversation's live one. */
  | { pauseFor: number }
  /** The run ends, and another one does this. */
  | { followUp: Script }
  /** The next colleague does this piece of work, in a conversation of its own. */
  | { handOn: string; work: Script }
  /** Colleagues do these pieces of work, and the run waits for all of them. */
  | { team: TeamWork[] }
  /** A new colleague joins the business. */
  | { hires: { name: string; role: string } }
  | { failure: string }
  /** The run can't go on, and says why. */
  | { blocked: string }
  /** A question ends the run, and so does an approval that no standing rule spares. */
  | { needs: Need }
  /** The network is away for so many milliseconds, once everything said so far has gone out. */
  | { cutFor: number }
  /** From now on every stream of the run is closed after so many milliseconds. */
  | { streamsLast: number }
  /** Goes out with these fields in the place of the usual ones. */
  | { oddEvent: Record<string, unknown>; twice?: boolean };

/** Speeches that follow each other make one message. */
export interface Speech {
  /** A text goes out word by word, a list piece by piece. */
  say: string | string[];
  /** Milliseconds from piece to piece. */
  every?: number;
  /** The message is streamed, but the conversation doesn't keep it. */
  passing?: boolean;
  /** Stored with the message. */
  metadata?: Record<string, unknown>;
}

export interface TeamWork {
  goal: string;
  work: Script;
  /** The id of the colleague who does it; the next one when missing. */
  to?: string;
  /** Done by a helper of the agent's own, which is called that. */
  helper?: string;
}

export interface Made {
  kind: string;
  title: string;
  url: string;
  tool?: string;
}

export interface Plan {
  title: string;
  steps: { title: string; status: 'pending' | 'in_progress' | 'completed' }[];
}

export type Need = QuestionNeed | ApprovalNeed | AccessNeed;

export interface QuestionNeed {
  question: string;
  bottom_line?: string;
  options?: { label: string; value?: string; description?: string; recommended?: boolean }[];
  /** In a team mission a colleague asks through the agent whose conversation it is. */
  team_mission?: boolean;
  asking_agent_name?: string;
  /** Its message is the owner's answer. */
  then: Script;
}

export interface ApprovalNeed {
  tool: string;
  title: string;
  summary: string;
  /** The action, once it is approved. */
  then: Script;
}

export interface AccessNeed {
  /** The provider. */
  target: string;
  label: string;
  reason: string;
  /** The owner has these already. Without any, a sign-in succeeds by itself after a moment. */
  accounts?: string[];
  /** The agent that asks, when it is not the conversation's own. */
  colleagueId?: string;
  then(granted: boolean): Script;
}

export interface Task {
  agentId: string;
  message: string;
  /** Its address, for links. */
  platform: string;
  computer: OwnersComputer;
  /** Fails when the run is stopped meanwhile, which ends the script. */
  pause(ms: number): Promise<void>;
}

export interface OwnersComputer {
  /** Where the conversation works; empty when the owner chose no folder. */
  folder: string;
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

/** A message as a reply repeats it. A pasted page would take an hour to say again. */
export const quoted = (message: string) =>
  `"${message.length > 300 ? `${message.slice(0, 300)}…` : message}"`;

const ENDINGS = { failed: 'failed', denied: 'was denied', cancelled: 'was canceled', expired: 'expired' };

/** What an agent tells the owner of a request that wasn't completed. */
export const whyNot = ({ status, error }: Outcome) =>
  status === 'completed' ? '' : `The request ${ENDINGS[status]}${error ? ` (${error})` : ''}.`;
