// Follows a run of the agent manager until it ends. Shows the answer as it streams, who takes part, and what needs the
// owner.
import type { ScreenContext } from '../../host/index.ts';
import { asList, asRecord, asText } from '../../host/index.ts';
import type { Approvals } from '../approvals.ts';
import { readQuestions, type Calls, type Manager, type Question, type RunEvent } from '../routes.ts';
import type { Team } from '../team.ts';
import { plain, readable } from '../text.ts';
import type { Voice } from '../voice/voice.ts';
import { t } from '../words.ts';
import type { Plans } from './plan.ts';
import type { Thread } from './thread.ts';

const ENDS = new Set([
  'run_completed',
  'run_failed',
  'run_error',
  'run_cancelled',
  'run_blocked',
  'task_completed',
  'task_blocked',
  'task_failed',
  'task_error',
]);
const PAUSES = new Set(['awaiting_approval', 'awaiting_user_input']);
/** Events that change nothing on this screen. */
const QUIET = new Set([
  'working_heartbeat',
  'checkpoint_written',
  'assistant_stream_start',
  'assistant_stream_end',
  'assistant_message_persisted',
  'run_accepted',
  'agent_chat_task_queued',
  'task_started',
  'run_started',
  'adaptive_routing_selected',
  'engine_started',
  'engine_completed',
  'actions_planned',
  'tools_started',
  'tools_completed',
  'tool_loop_continuing',
  'outcome_evaluated',
  'final_answer_ready',
  'task_progress',
  'finalizing_answer',
  'outgoing_execution_offer_attested',
  'tool_completed',
]);

const LONGEST_MS = 20 * 60_000;
const BRISK_MS = 15_000;
/** How far the platform's clock and this computer's may differ. */
export const CLOCKS_APART_MS = 5000;
/** In a live voice conversation, the owner hears that a run waits for them only once it has waited this long. */
const WORTH_TELLING_MS = 8000;

export interface FollowOptions {
  /** Whether the owner said the request in a live voice conversation, which is then told the result. */
  isLive?: boolean;
  /** Whether the run is followed because the owner has just approved something. Then a missing answer is no failure. */
  isApproved?: boolean;
}

interface Answer {
  id: string;
  text: string;
}

interface Parts {
  ctx: ScreenContext;
  calls: Calls;
  thread: Thread;
  plans: Plans;
  team: Team;
  approvals: Approvals;
  voice: Voice;
  manager(): Manager | undefined;
  conversation(): string;
}

interface Events {
  handedOut(): void;
  questions(opening: Question[]): void;
  systemNamed(): void;
}

export function runFollower(parts: Parts, events: Events) {
  const { ctx, calls, thread, plans, team, approvals, voice, manager, conversation } = parts;
  const begin = ctx.newest();
  /**
   * The `isWanted` function of the run that is followed for a request that the owner typed: the run is recognised by
   * this function. Undefined if no such run is followed.
   */
  let followed: (() => boolean) | undefined;
  /** Whether a newer request is being sent. If it is refused, the events of the followed request show again. */
  let isAside = false;
  /** Ids of answers that were shown. Two requests may end with the same answer. */
  const told = new Set<string>();

  async function follow(run: string, since: number, options: FollowOptions = {}) {
    const { isLive = false } = options;
    const isWanted = isLive ? () => !ctx.signal.aborted : begin();
    if (!isLive) {
      followed = isWanted;
      isAside = false;
    }
    const began = Date.now();
    const reading = readingOf();

    while (isWanted() && Date.now() - began < LONGEST_MS) {
      const agent = manager()?.id ?? '';
      const happened = await calls.runEvents(agent, run).catch(() => []);
      while (isAside && !isLive && isWanted()) await ctx.pause(450);
      if (!isWanted()) return;
      const { ended, pausedNow } = reading.take(happened);
      if (ended) return finish(run, since, ended, reading.lastStream(), options, isWanted);

      const stop = reading.pause();
      if (stop && !stop.isTold && voice.isReady() && Date.now() - stop.at > WORTH_TELLING_MS) {
        stop.isTold = true;
        voice.tell({ type: 'team_answer', text: pauseWords(stop), failed: false, waiting: true });
      }
      if (pausedNow && stop?.type === 'awaiting_user_input' && !isLive && !voice.isLive()) {
        const question = await finalAnswer(since, run);
        if (!isWanted()) return;
        if (question?.text) {
          plans.drop();
          tellAnswer(question);
          followed = undefined;
          return;
        }
      }
      if (pausedNow && !voice.isLive()) thread.setMode('idle');
      await ctx.pause(Date.now() - began < BRISK_MS ? 450 : 1100);
    }
    if (followed === isWanted) followed = undefined;
  }

  /** Reads the events of one run and remembers what they told. */
  function readingOf() {
    const seen = new Set<string>();
    const streams = new Map<string, string>();
    let lastAgent = '';
    /**
     * The agent and the task of all work that the log already shows. A task has two events, "planned" and "started",
     * but gets only one log entry.
     */
    const takenOn = new Set<string>();
    let pause: Pause | undefined;

    function take(happened: RunEvent[]) {
      let ended = '';
      let pausedNow = false;
      for (const event of happened) {
        if (seen.has(event.id)) continue;
        seen.add(event.id);
        const { type } = event;
        if (type === 'assistant_stream_delta') hearPiece(event);
        else if (type === 'work_plan_ready') showPlan(event);
        else if (type === 'context_ack_ready') showReceipt(event);
        else if (ENDS.has(type)) ended = type;
        else if (PAUSES.has(type)) {
          pausedNow = true;
          if (type === 'awaiting_approval') void approvals.load();
          const what = plain(readable(event.title) || readable(event.message)).slice(0, 400);
          pause ??= { at: Date.now(), type, what, isTold: false };
        } else if (!QUIET.has(type)) showWork(event);
      }
      return { ended, pausedNow };
    }

    function hearPiece({ message, metadata }: RunEvent) {
      if (metadata.stage === 'receipt') return;
      const id = asText(metadata.stream_id) || 'main';
      const text = (streams.get(id) ?? '') + message;
      streams.delete(id); // moves the stream that has just grown to the end
      streams.set(id, text);
      if (voice.isReady()) return;
      thread.say(text);
      if (thread.mode() !== 'answering') thread.setMode('answering');
    }

    function remark(words: string) {
      if (words && !streams.size && !voice.isReady()) thread.say(words, true);
    }

    function showPlan({ metadata }: RunEvent) {
      const opening = readQuestions(metadata.opening);
      if (opening.length) {
        plans.drop(); // nothing is built until the owner has answered
        events.questions(opening);
        return;
      }
      const planned = asList(metadata.parts)
        .map(asRecord)
        .map(({ title, kind }) => ({ title: plain(asText(title)).slice(0, 90), kind: asText(kind) }))
        .filter(({ title }) => title);
      if (metadata.system) events.systemNamed();
      if (!planned.length) return;
      remark(plain(asText(metadata.reply)));
      if (!plans.now()?.parts.length) plans.change({ parts: planned, hasTeam: true });
    }

    function showReceipt({ metadata, message }: RunEvent) {
      const words = plain(asText(asRecord(metadata.context_ack).text) || message);
      remark(words);
      if (!plans.now()?.text) plans.change({ text: words });
    }

    function showWork(event: RunEvent) {
      const { type, metadata, title, message } = event;
      const member = team.namedIn(event);
      if (type === 'delegation_completed' && member) {
        thread.add('done', t('done', { agent: member.name }));
        return;
      }
      const tellsOfTeam = /delegat|team|subagent|handoff/;
      const isOfTeam = tellsOfTeam.test(type) || tellsOfTeam.test(JSON.stringify(metadata).slice(0, 400));
      if (member && member.id !== lastAgent && isOfTeam) {
        lastAgent = member.id;
        team.light(member);
        if (!plans.now()?.hasTeam) plans.change({ hasTeam: true });
        thread.setMode('delegating', member.name);
        const detail = readable(message).slice(0, 220);
        const piece = `${member.id} ${detail}`;
        if (!takenOn.has(piece)) thread.add('agent', t('onIt', { agent: member.name }), { detail });
        takenOn.add(piece);
        return;
      }
      if (type === 'delegation_planned') {
        events.handedOut();
        if (!plans.now()?.hasTeam) plans.change({ hasTeam: true });
      }
      if (type === 'approval_requested') {
        void approvals.load();
        thread.add('step', readable(title) || t('approval'));
        return;
      }
      if (type.endsWith('_error')) return; // the agent tries this step again
      if (!/^(tool_started$|subagent_activity$|delegation_|agent_flow)/.test(type)) return;
      const line = plain(readable(message) || readable(title)).slice(0, 90);
      if (voice.isReady()) return;
      if (thread.mode() !== 'delegating' && thread.mode() !== 'thinking') thread.setMode('thinking');
      if (!line) return;
      thread.setStep(line);
      plans.change({ step: line });
    }

    return { take, pause: () => pause, lastStream: () => [...streams.values()].at(-1) ?? '' };
  }

  async function finish(
    run: string,
    since: number,
    ended: string,
    stream: string,
    { isLive = false, isApproved = false }: FollowOptions,
    isWanted: () => boolean,
  ) {
    if (!isLive) followed = undefined;
    // the run may have changed what the window lists, such as its businesses
    window.dispatchEvent(new Event('desktop-run-ended'));
    plans.drop();
    const answer = await finalAnswer(since, run);
    if (!isWanted()) return;
    if (answer && told.has(answer.id)) {
      if (voice.isReady()) voice.tell({ type: 'team_answer', text: '', failed: false });
      if (!isLive || !voice.isLive()) thread.setMode(voice.isReady() ? 'listening' : 'idle');
      return;
    }
    if (answer) told.add(answer.id);
    if (isApproved && !answer?.text) {
      if (!voice.isLive()) thread.setMode('idle'); // no failure: the run had ended before the owner approved
      return;
    }

    const stoppedShort = /failed|error|cancelled/.test(ended);
    const streamed = /^(run|task)_completed$/.test(ended) ? stream : '';
    const text = (!stoppedShort && answer?.text) || streamed;
    const failure = [t('error'), plain(answer?.text).slice(0, 240)].filter(Boolean).join(' ');
    if (voice.isReady()) {
      thread.add(text ? 'answer' : 'error', text || failure, { message: text ? answer?.id : undefined });
      const words = plain(text) || answer?.text || t('error');
      voice.tell({ type: 'team_answer', text: words.slice(0, 2000), failed: !text });
      thread.setMode('listening');
    } else if (text) tellAnswer({ id: answer?.id ?? '', text });
    else {
      thread.say('');
      thread.add('error', failure);
      thread.setMode('error');
    }
  }

  function tellAnswer({ id, text }: Answer) {
    thread.add('answer', text, { message: id || undefined });
    thread.setMode('idle');
    voice.speak(text);
  }

  /** The answer of `run`, else the newest after `since`: a message that joined another run is answered by that run. */
  async function finalAnswer(since: number, run: string): Promise<Answer | undefined> {
    const [agent, id] = [manager()?.id, conversation()];
    if (!agent || !id) return undefined;
    const messages = await calls.messages(agent, id, 30).catch(() => []);
    const answers = messages.filter(
      (one) => one.role === 'assistant' && !one.isNote && one.at >= since - CLOCKS_APART_MS,
    );
    const answer = answers.findLast((one) => one.run === run) ?? answers.at(-1);
    return answer && { id: answer.id, text: answer.content };
  }

  return {
    follow,
    /** Stops following the request that the owner typed. Requests in a live voice conversation are still followed. */
    leave() {
      begin();
      followed = undefined;
      isAside = false;
    },
    /** Hides the events of the followed request until `resume` is called, or until a newer request is followed. */
    holdBack: () => void (isAside = true),
    /** Call this when the newer request was refused. Returns whether an earlier one is still at work. */
    resume() {
      isAside = false;
      return followed !== undefined;
    },
  };
}

interface Pause {
  at: number;
  type: string;
  what: string;
  isTold: boolean;
}

/** Describes a pause for the voice model, which puts the text into its own words for the owner. */
function pauseWords({ type, what }: Pick<Pause, 'type' | 'what'>) {
  if (type !== 'awaiting_approval')
    return `Not finished yet: the team asks the owner${what ? `: ${what}` : ' a question, on the screen'}.`;
  const named = what ? ` (${what})` : '';
  return `Not finished yet: it waits for the owner's approval on the screen${named}. The work goes on once approved.`;
}
