// One meeting. For each line, the platform decides which agent speaks next and what it says.
import { errorText, type ScreenContext } from '../../host/index.ts';
import type { Agent, Calls, MeetingConfig } from '../routes.ts';
import { t } from '../words.ts';
import { LEAST, readOwnersLine, speakerOf, togglePick, type MeetingPick } from './picks.ts';
import { openSpeaker } from './speaker.ts';

export interface MeetingLine {
  speaker: string;
  text: string;
  color: string;
  kind: 'agent' | 'owner' | 'dispatch';
}

interface MeetingDispatch {
  id: string;
  name: string;
}

const VOICES = ['alloy', 'ash', 'ballad', 'coral', 'echo', 'sage', 'shimmer', 'verse'];
const MOST_AGENTS = 5;
const MOST_LINES = 200;
const MOST_FAILURES = 3;
/** Pauses in milliseconds: between checks while paused, after a failed turn, and after every turn. */
const WAITS = { paused: 200, failed: 800, turn: 450 };
/** What the platform calls the owner in a meeting. Always Hebrew, whatever the window's language. */
const OWNER = 'הבעלים';

export function openMeeting(
  ctx: Pick<ScreenContext, 'pause' | 'qv2' | 'signal'>,
  calls: Pick<Calls, 'nextTurn' | 'tellAgent'>,
  config: () => MeetingConfig,
  changed: () => void,
) {
  let picked: MeetingPick[] = [];
  let lines: MeetingLine[] = [];
  let tasks: MeetingDispatch[] = [];
  /** A new object for each start, so that the loop of an earlier start ends. */
  let running: object | undefined;
  let isPaused = false;
  let error = '';
  /**
   * What the owner has said since the last turn, and the id of the agent that they named. The platform gets both when
   * it decides who speaks next.
   */
  let wish = { directive: '', directed: '' };
  let isGone = false;
  const speaker = openSpeaker(ctx);

  const voices = () => (config().voices.length ? config().voices : VOICES);
  const most = () => config().max_agents || MOST_AGENTS;
  const isThere = () => !isGone && !ctx.signal.aborted;

  function push(line: MeetingLine) {
    lines = [...lines, line].slice(-MOST_LINES);
    changed();
  }

  function start() {
    if (running) return;
    if (picked.length < LEAST) {
      error = t('meeting_min');
      return changed();
    }
    const own = (running = {});
    [isPaused, error, lines, wish] = [false, '', [], { directive: '', directed: '' }];
    changed();
    void hold(() => running === own && isThere());
  }

  async function hold(isRunning: () => boolean) {
    let failures = 0;
    while (isRunning()) {
      if (isPaused) {
        await ctx.pause(WAITS.paused);
        continue;
      }
      try {
        await takeTurn(isRunning);
        failures = 0;
      } catch (failure) {
        if (!isRunning()) return;
        if (++failures < MOST_FAILURES) await ctx.pause(WAITS.failed);
        else {
          failures = 0;
          isPaused = true;
          error = t('meeting_stuck', { reason: errorText(failure) });
          changed();
        }
      }
      await ctx.pause(WAITS.turn);
    }
  }

  async function takeTurn(isRunning: () => boolean) {
    const sent = wish;
    wish = { directive: '', directed: '' };
    const turn = await calls
      .nextTurn({
        agents: picked.map(({ id, name, role }) => ({ id, name, role })),
        transcript: lines.map(({ speaker: name, text, kind }) => ({
          speaker: kind === 'owner' ? OWNER : name,
          text,
        })),
        directive: sent.directive,
        directed_agent_id: sent.directed,
      })
      .catch((failure: unknown) => {
        if (!wish.directive && !wish.directed) wish = sent; // keep the owner's line for the next turn
        throw failure;
      });
    if (!isRunning()) return;
    const { name, voice, color } = speakerOf(picked, turn.agent);
    push({ speaker: turn.name || name, text: turn.text, color, kind: 'agent' });
    await speaker.say(turn.text, voice, isRunning);
  }

  /** Gives an agent a task. The report is shown even if the meeting has ended. */
  async function sendOff(agentId: string, task: string) {
    const { name, voice, color } = speakerOf(picked, agentId);
    const own = { id: `${agentId}:${Date.now()}`, name };
    tasks = [...tasks, own];
    changed();
    let report: string | undefined;
    try {
      report = (await calls.tellAgent(agentId, task)).reply || t('dispatch_no_text');
    } catch (failure) {
      error = t('dispatch_failed', { name, task, reason: errorText(failure) });
    }
    if (!isThere()) return;
    tasks = tasks.filter((one) => one !== own);
    if (report === undefined) return changed();
    push({ speaker: name, text: report, color, kind: 'dispatch' });
    await speaker.say(t('dispatch_spoken', { name, reply: report }), voice, isThere);
  }

  return {
    start,
    end() {
      running = undefined;
      speaker.hush();
      changed();
    },
    /** Ends the meeting for good, when its view is left. */
    leave() {
      [isGone, running] = [true, undefined];
      speaker.hush();
    },
    togglePause() {
      isPaused = !isPaused;
      if (!isPaused) error = '';
      changed();
    },
    toggle(agent: Agent) {
      const next = togglePick(picked, agent, voices());
      if (next.length > most()) error = t('meeting_max', { max: most() });
      else picked = next;
      changed();
    },
    giveVoice(id: string, voice: string) {
      picked = picked.map((one) => (one.id === id ? { ...one, voice } : one));
    },
    ownerSaid(text: string) {
      push({ speaker: t('me'), text, color: '#FFFFFF', kind: 'owner' });
      const { named, isTask } = readOwnersLine(text, picked);
      wish = { directive: isTask ? '' : text, directed: named?.id ?? '' };
      if (named && isTask) void sendOff(named.id, text);
    },
    sendOff,
    say(problem: string) {
      error = problem;
      changed();
    },
    picked: () => picked,
    lines: () => lines,
    tasks: () => tasks,
    isRunning: () => running !== undefined,
    isPaused: () => isPaused,
    error: () => error,
    voices,
    most,
  };
}
