// One run: an agent's script working on one message, reported as the events that the app follows.
import { randomUUID } from 'node:crypto';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ChangeSummary, NextStep } from '../../app/src/shared/records/chat.ts';
import type { Made, Move, Need, OwnersComputer, Plan, Script, Speech, TeamWork } from '../agents/script.ts';
import { timeNow } from '../server/routes.ts';
import type { Raised } from '../waiting/needs.ts';
import { openRunLog } from './run-log.ts';

export type RunEnd = 'run_completed' | 'run_failed' | 'run_cancelled';

/** Work that an agent has handed to another one, and that hasn't begun yet. */
export interface HandedOut {
  id: string;
  agentId: string;
  name: string;
  /** `done` resolves with the result. */
  begin(): { runId: string; done: Promise<{ failed: boolean; result: string }> };
}
export type Run = ReturnType<typeof startRun>;

/** Like a real run, this one takes a moment to stop. */
const STOPPING_MS = 300;
const BETWEEN_COLLEAGUES_MS = 400;

interface Work {
  id: string;
  agentId: string;
  script: Script;
  message: string;
  platform: string;
  computer: OwnersComputer;
  goAway: (ms: number) => void;
  /** Called with each complete message of the agent. */
  said: (content: string, metadata: Record<string, unknown>) => void;
  made: (artifact: Made) => void;
  planned: (plan: Plan) => void;
  handOn: (goal: string, work: Script) => void;
  handOut: (piece: TeamWork) => HandedOut;
  hire: (colleague: { name: string; role: string }) => void;
  aftermath: {
    /** Adds the turn's summary to the agent's last reply. Returns the reply's id; undefined if there is no reply. */
    close(step: NextStep, afterMs?: number): string | undefined;
    startLater(script: Script, afterMs: number): void;
  };
  raise: (need: Need) => Raised;
  /** Called before the last event is sent, so that a reader of that event finds the run ended. */
  ended: (followUp?: Script) => void;
}

interface Step {
  text: string;
  metadata: Record<string, unknown>;
  fails: boolean;
  change?: ChangeSummary;
}

export function startRun({
  id,
  agentId,
  script,
  message,
  platform,
  computer,
  goAway,
  said,
  made,
  planned,
  handOn,
  handOut,
  hire,
  raise,
  aftermath,
  ended,
}: Work) {
  const log = openRunLog(id);
  const stopped = new AbortController();
  const pause = (ms: number) => sleep(ms, undefined, { signal: stopped.signal });
  const notes: string[] = [];
  let status: 'running' | 'pending' | 'completed' | 'failed' | 'cancelled' = 'running';
  let speech: { text: string; pieces: number; passing: boolean; metadata?: Speech['metadata'] } | undefined;
  let openStep: Step | undefined;
  let hasTeamAtWork = false;

  async function work() {
    for await (const move of script({ agentId, message, platform, pause, computer: { ...computer, ask } })) {
      stopped.signal.throwIfAborted();
      await make(move);
    }
    stopped.signal.throwIfAborted();
    takeUpNotes();
    end('run_completed');
  }

  async function make(move: Move) {
    if ('say' in move) await say(move);
    else if ('step' in move) startStep(move.step, move.local, move.fails, move.change);
    else if ('stepNote' in move) tellBetweenSteps('step_note', move.stepNote);
    else if ('thought' in move) tellBetweenSteps('model_thinking', move.thought, { duration_ms: move.ms });
    else if ('nextStep' in move) closeTurn(move.nextStep, move.afterMs);
    else if ('later' in move) aftermath.startLater(move.later, move.afterMs);
    else if ('made' in move) made(move.made);
    else if ('plan' in move) showPlan(move.plan);
    else if ('handOn' in move) handOn(move.handOn, move.work);
    else if ('hires' in move) hire(move.hires);
    else if ('team' in move) await waitForTeam(move.team);
    else if ('blocked' in move) end('run_blocked', move.blocked);
    else if ('pauseFor' in move) await stayPending(move.pauseFor);
    else if ('followUp' in move) end('run_completed', '', move.followUp);
    else if ('failure' in move) end('run_failed', move.failure);
    else if ('needs' in move) turnToOwner(move.needs);
    else if ('cutFor' in move) await cutNetwork(move.cutFor);
    else if ('streamsLast' in move) log.limitStreams(move.streamsLast);
    else log.add(move.oddEvent, move.twice ? 2 : 1);
  }

  async function say({ say: words, every = 15, passing = false, metadata }: Speech) {
    const started = performance.now();
    const pieces = typeof words === 'string' ? words.split(/(?<=\s)(?=\S)/) : words;
    for (const [index, piece] of pieces.entries()) {
      if (notes.length && isBetweenSentences(speech?.text ?? '')) takeUpNotes();
      sayPiece(piece, passing);
      // waits by the clock, because timers are too coarse for thousands of pieces
      const early = started + (index + 1) * every - performance.now();
      if (early > 0) await pause(early);
    }
    if (speech && metadata) speech.metadata = metadata;
  }

  function sayPiece(piece: string, passing = false) {
    endStep();
    if (!speech) log.tell('assistant_stream_start');
    speech ??= { text: '', pieces: 0, passing };
    speech.text += piece;
    log.tell('assistant_stream_delta', piece, { sequence: ++speech.pieces });
  }

  function takeUpNotes() {
    for (const note of notes.splice(0)) {
      sayPiece(`${speech ? '\n\n' : ''}You added: "${note}". I’ll keep that in mind.\n\n`);
    }
  }

  /** Ends a message. If the agent goes on working, the message is a note, which the final answer replaces. */
  function endSpeech({ isNote = false } = {}) {
    if (!speech) return;
    if (!speech.passing) said(speech.text, { ...speech.metadata, ...(isNote && { not_completion: true }) });
    speech = undefined;
    log.tell('assistant_stream_end');
  }

  function startStep(
    text: string,
    local_step?: { kind: string; subject: string },
    fails = false,
    change?: ChangeSummary,
  ) {
    endSpeech({ isNote: true });
    endStep();
    openStep = { text, metadata: { local_step, tool_call_id: randomUUID() }, fails, change };
    tellStep('tool_started', openStep);
  }

  function endStep(fails = openStep?.fails) {
    if (openStep) tellStep(fails ? 'tool_error' : 'tool_completed', openStep, openStep.change);
    openStep = undefined;
  }

  function tellStep(event_type: string, { text, metadata }: Step, change?: ChangeSummary) {
    log.add({
      event_type,
      message: text,
      title: text,
      tool: 'practice_tool',
      metadata: { ...metadata, change },
    });
  }

  function tellBetweenSteps(type: string, text: string, metadata?: Record<string, unknown>) {
    endSpeech({ isNote: true });
    endStep();
    log.tell(type, text, metadata);
  }

  function closeTurn(next_step: NextStep, afterMs?: number) {
    endSpeech();
    const message_id = aftermath.close(next_step, afterMs);
    if (!afterMs) log.tell('turn_next_step', '', { message_id, next_step });
  }

  async function ask(kind: string, payload: Record<string, unknown>) {
    const program = payload['agent'] ?? payload['server'];
    startStep('Waiting for your computer', { kind, subject: String(program ?? '') });
    const outcome = await computer.ask(kind, payload);
    endStep(outcome.status !== 'completed');
    return outcome;
  }

  function showPlan(plan: Plan) {
    planned(plan);
    log.tell('execution_plan', '', { plan });
  }

  function turnToOwner(need: Need) {
    endStep();
    endSpeech();
    const { events, awaits } = raise(need);
    for (const event of events) log.add(event);
    if (awaits) end(awaits);
  }

  async function stayPending(ms: number) {
    endStep();
    endSpeech();
    status = 'pending';
    log.tell('run_pending');
    await pause(ms);
    status = 'running';
  }

  async function waitForTeam(team: TeamWork[]) {
    endStep();
    endSpeech({ isNote: true });
    log.tell('delegation_planned');
    const handed = team.map((piece) => ({ ...piece, ...handOut(piece) }));
    const tell = (type: string, { id, agentId: doer, name }: HandedOut, message: string, more = {}) =>
      log.tell(type, message, {
        delegation_id: id,
        execution_agent_id: doer,
        specialist_role: name,
        ...more,
      });
    for (const piece of handed) tell('delegation_queued', piece, piece.goal);
    hasTeamAtWork = true;
    status = 'pending';
    log.tell('run_pending');
    const work = [];
    for (const piece of handed) {
      await pause(BETWEEN_COLLEAGUES_MS);
      const { runId, done } = piece.begin();
      tell('delegation_started', piece, piece.goal, { child_run_id: runId });
      work.push(
        done.then(({ failed, result }) =>
          tell(failed ? 'delegation_error' : 'delegation_completed', piece, result),
        ),
      );
    }
    await Promise.all(work);
    stopped.signal.throwIfAborted();
    hasTeamAtWork = false;
    status = 'running';
    log.tell('delegation_batch_review_queued');
  }

  async function cutNetwork(ms: number) {
    const patience = Date.now() + 5000; // waits five seconds at most, since the app may not be reading this run's events
    while (!log.isAllRead() && Date.now() < patience) await pause(50);
    await pause(50);
    goAway(ms);
  }

  function end(type: RunEnd | 'run_blocked' | NonNullable<Raised['awaits']>, words = '', followUp?: Script) {
    if (status !== 'running' && status !== 'pending') return;
    status = type === 'run_cancelled' ? 'cancelled' : /failed|blocked/.test(type) ? 'failed' : 'completed';
    stopped.abort();
    endStep();
    endSpeech();
    if (status === 'failed' && words) said(words, {});
    ended(followUp);
    log.close();
    log.tell(type, words);
  }

  work().catch((failure: unknown) => {
    if (stopped.signal.aborted) return;
    console.error(failure);
    end('run_failed');
  });

  return {
    id,
    created_at: timeNow(),
    status: () => status,
    follow: log.follow,
    events: log.newest,
    /** Whether the run waits for other agents, not for the owner. */
    hasTeamAtWork: () => hasTeamAtWork,
    work: log.work,
    end: (type: RunEnd) => end(type),
    /** Gives the agent a note during its work. False if it is too late for that. */
    steer(note: string) {
      if (!stopped.signal.aborted) notes.push(note);
      return !stopped.signal.aborted;
    },
    cancel() {
      if (stopped.signal.aborted) return;
      stopped.abort();
      log.tell('run_cancel_requested');
      setTimeout(() => end('run_cancelled'), STOPPING_MS);
    },
  };
}

/** Whether other text can follow this text without breaking a sentence or a block of code. */
const isBetweenSentences = (text: string) => /(^|\. |\n\n)$/.test(text) && text.split('```').length % 2 === 1;
