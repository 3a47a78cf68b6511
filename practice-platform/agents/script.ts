import type { ChangeSummary, NextStep } from '../../app/src/shared/records/chat.ts';

/** An agent's behaviour: for each message it yields pieces of its reply and steps of its work, one after the other. */
export type Script = (task: Task) => AsyncGenerator<Move>;

export type Move =
  | Speech
  /** A step of the agent's work. It lasts until the script yields its next move. */
  | { step: string; local?: { kind: string; subject: string }; fails?: boolean; change?: ChangeSummary }
  /** A heading for the steps that follow. */
  | { stepNote: string }
  | { thought: string; ms: number }
  /**
   * The summary at the end of a turn. If `afterMs` is set, no event reports the summary: it is added to the stored
   * reply after that time.
   */
  | { nextStep: NextStep; afterMs?: number }
  /** After this many milliseconds the platform starts another run in the conversation by itself. */
  | { later: Script; afterMs: number }
  | { plan: Plan }
  /** Adds to the list of things that the conversation has made. */
  | { made: Made }
  /** The run pauses for this many milliseconds, but stays the conversation's active one. */
  | { pauseFor: number }
  /** The run ends, and another run executes this script. */
  | { followUp: Script }
  /** Another agent does this work, in a conversation of its own. Each further `handOn` gives work to the next agent. */
  | { handOn: string; work: Script }
  /** Other agents do this work, and the run waits for all of them. */
  | { team: TeamWork[] }
  /** Adds a new agent to the business. */
  | { hires: { name: string; role: string } }
  | { failure: string }
  /** The run can't continue; the text says why. */
  | { blocked: string }
  /**
   * What the agent needs from the owner. A question ends the run, and so does an approval unless it was given in
   * advance.
   */
  | { needs: Need }
  /** The network fails for this many milliseconds, after everything said so far has been sent. */
  | { cutFor: number }
  /** From now on every event stream of the run is closed after this many milliseconds. */
  | { streamsLast: number }
  /** Sends an event with these fields instead of the usual ones. */
  | { oddEvent: Record<string, unknown>; twice?: boolean };

/** Consecutive speeches form one message. */
export interface Speech {
  /** A text is sent word by word, a list piece by piece. */
  say: string | string[];
  /** Milliseconds between pieces. */
  every?: number;
  /** The message is streamed but not stored in the conversation. */
  passing?: boolean;
  /** Stored with the message. */
  metadata?: Record<string, unknown>;
}

export interface TeamWork {
  goal: string;
  work: Script;
  /** Id of the agent that does the work. If missing, the agents of the team take turns. */
  to?: string;
  /** Name of a temporary helper that does the work instead of an agent. */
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
  /** Whether another agent, which works on the same goal, asks this question through this conversation's agent. */
  team_mission?: boolean;
  asking_agent_name?: string;
  /** The script that continues the work. Its message is the owner's answer. */
  then: Script;
}

export interface ApprovalNeed {
  tool: string;
  title: string;
  summary: string;
  /** Carries out the action after the approval. */
  then: Script;
}

export interface AccessNeed {
  /** Id of the provider at which an account is needed. */
  target: string;
  label: string;
  reason: string;
  /** Accounts that the owner has connected already. Without any, a sign-in succeeds by itself after a moment. */
  accounts?: string[];
  /** Id of the agent that asks, if it isn't the conversation's own. */
  colleagueId?: string;
  then(granted: boolean): Script;
}

interface Task {
  agentId: string;
  message: string;
  /** The platform's address, for links. */
  platform: string;
  computer: OwnersComputer;
  /** Throws if the run is stopped meanwhile, which ends the script. */
  pause(ms: number): Promise<void>;
}

export interface OwnersComputer {
  /** The conversation's folder; empty if the owner has chosen none. */
  folder: string;
  /** Whether the app on that computer supports this kind of action. */
  can(kind: string): boolean;
  /** Asks the computer to do something, and waits for the outcome. */
  ask(kind: string, payload: Record<string, unknown>): Promise<Outcome>;
}

export interface Outcome {
  status: 'completed' | 'failed' | 'denied' | 'cancelled' | 'expired';
  result?: unknown;
  error?: string;
}

/** The message in quotes. Long ones are cut, because an agent would take an hour to repeat a pasted page. */
export const quoted = (message: string) =>
  `"${message.length > 300 ? `${message.slice(0, 300)}…` : message}"`;

const ENDINGS = { failed: 'failed', denied: 'was denied', cancelled: 'was canceled', expired: 'expired' };

/** Why a request wasn't completed, as the agent tells the owner. */
export const whyNot = ({ status, error }: Outcome) =>
  status === 'completed' ? '' : `The request ${ENDINGS[status]}${error ? ` (${error})` : ''}.`;
