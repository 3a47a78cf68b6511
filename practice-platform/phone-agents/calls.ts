// Phone calls in real time: dialing, answering, one turn per second, and the end. The person is a script.
import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import type { Ground } from '../ground.ts';
import { callCost, openPhone, rateOf } from '../phone/store.ts';
import { sharedStore } from '../shared-store.ts';
import { refuse } from '../server/routes.ts';
import { nextWords, someCaller, type Caller } from './callers.ts';
import { openCapabilities } from './capability-store.ts';
import { followThroughOf } from './follow-through.ts';
import { leadWebhooksOf } from './lead-webhooks.ts';
import { timeOf, type Profile, type Run } from './records.ts';
import { beginRun, speak } from './runs.ts';
import { openVoiceStore } from './store.ts';

const RINGS_MS = 600;
const TURN_MS = 1000;
/** Milliseconds until the phone provider reports how the call ended. */
const FINAL_MS = 1500;
export const MOST_MINUTES = 10;

type CallEnd = 'completed' | 'no_answer' | 'busy' | 'failed' | 'canceled' | 'machine';

export interface PhoneCall {
  id: string;
  owner: string;
  /** The conversation. It grows during the call. */
  run: Run;
  direction: 'inbound' | 'outbound';
  from_number: string;
  to_number: string;
  test: boolean;
  active: boolean;
  status: 'created' | 'dialing' | 'ringing' | 'in_progress' | CallEnd;
  status_pending: boolean;
  transport: { stage: string; created_at: string }[];
  /** Duration of the conversation. */
  seconds: number;
  /** In whole US cents, once the call is over. */
  cost_cents: number;
}

interface CallPlan {
  owner: string;
  /** The agent that speaks. The call uses the agent's published revision. */
  profile: Profile;
  direction: PhoneCall['direction'];
  from: string;
  to: string;
  test?: boolean;
  caller?: Partial<Caller>;
  /** How the call ends. Only a completed one contains a conversation. */
  end?: CallEnd;
}

export const callsOf = sharedStore(openCalls);

function openCalls(ground: Ground) {
  const { workOf } = ground.shared(openVoiceStore);
  const phone = ground.shared(openPhone);
  const { serve } = ground.shared(openCapabilities);
  const followThrough = followThroughOf(ground);
  const webhooks = leadWebhooksOf(ground);
  const calls: PhoneCall[] = [];
  const stopped = new AbortController();
  const wait = (ms: number) => pause(ms, undefined, { signal: stopped.signal, ref: false });

  /** Begins a call, or refuses it if it isn't possible. `done` resolves when the call is over and paid. */
  function begin(plan: CallPlan): { call: PhoneCall; done: Promise<PhoneCall> } {
    const { owner, profile, direction, from, to, test = false } = plan;
    const revision = profile.revisions.find(({ id }) => id === profile.published_id);
    if (!phone.isOpen()) throw refuse(403, 'phone_disabled');
    if (!profile.enabled) throw refuse(409, 'agent_paused');
    if (!revision) throw refuse(409, 'not_published');
    const id = `call-${randomUUID()}`;
    const costOf = (seconds: number) =>
      direction === 'outbound'
        ? callCost(to, seconds)
        : Math.ceil(seconds / 60) * rateOf(to).rate_cents_per_minute;
    const held = phone.hold(owner, costOf(MOST_MINUTES * 60), id);
    if (!held) throw refuse(402, 'no_balance');

    const call: PhoneCall = {
      ...{ id, owner, direction, from_number: from, to_number: to, test },
      run: beginRun(workOf(owner), profile, { mode: 'phone', revision }),
      ...{ active: true, status: 'created', status_pending: false, transport: [], seconds: 0, cost_cents: 0 },
    };
    calls.unshift(call);
    async function carryOn() {
      const end = await talk(call, plan).catch(() => 'canceled' as const);
      call.cost_cents = costOf(call.seconds);
      held!.settle(call.cost_cents);
      Object.assign(call, { status: end, active: false, status_pending: true });
      await wait(FINAL_MS).catch(() => undefined);
      call.status_pending = false;
      return call;
    }
    return { call, done: carryOn() };
  }

  async function talk(call: PhoneCall, { profile, caller, end = 'completed' }: CallPlan): Promise<CallEnd> {
    const { run, owner, direction } = call;
    const stage = (name: string) => call.transport.push({ stage: name, created_at: timeOf() });
    for (const status of direction === 'inbound'
      ? ['ringing' as const]
      : ['dialing' as const, 'ringing' as const]) {
      call.status = status;
      await wait(RINGS_MS);
    }
    if (end !== 'completed') return end;

    call.status = 'in_progress';
    const answered = Date.now();
    const other = direction === 'inbound' ? call.from_number : call.to_number;
    const person = { ...someCaller(run.document.language, calls.length, other), ...caller };
    stage('speaking');
    await wait(TURN_MS);
    for (let words = nextWords(person, run); words; words = nextWords(person, run)) {
      if (!profile.enabled) break;
      stage('input_received');
      const { result } = speak(workOf(owner), run, { ...words, serve });
      if (result.receipt) {
        followThrough.begin(owner, result.receipt.id);
        webhooks.send(owner, result.receipt.id);
      }
      stage('speaking');
      await wait(TURN_MS);
      stage('listening');
      call.seconds = Math.ceil((Date.now() - answered) / 1000);
    }
    stage('ended');
    return profile.enabled ? 'completed' : 'canceled';
  }

  return {
    begin,
    /** Newest first. */
    all: (owner: string) => calls.filter((call) => call.owner === owner),
    end() {
      stopped.abort();
      webhooks.end();
    },
  };
}
