// Calls the people of running campaigns, a few seconds each. The last digit of a number decides how its call ends.
import { randomUUID } from 'node:crypto';
import { partsInZone } from '../../app/src/shared/zoned-time.ts';
import { callCost, type Phone } from '../phone/store.ts';
import { timeNow } from '../server/routes.ts';
import {
  acceptedSources,
  forbid,
  isLeft,
  isMarketing,
  type Calling,
  type Campaign,
  type Contact,
} from './records.ts';

const TICK_MS = 200;
const RINGS_MS = 900;
const TALKS_MS = 2500;
/** How long an hour lasts on this platform: short, so that nobody has to wait long for the second call to a person. */
const HOUR_MS = 1000;
export const LINES = 8;

interface Ending {
  /** Index of one of the campaign's own outcomes, or the name of one that every campaign has. */
  outcome: number | string;
  answers: boolean;
  /** Length of the call in the platform's records. The simulated call itself takes only a few seconds. */
  seconds: number;
  summary?: string;
}

/** How a call ends, by the phone number's last digit. The practice platform's control page explains the digits. */
export const ENDINGS: Ending[] = [
  { outcome: 0, answers: true, seconds: 95, summary: 'Wants to hear more and left a good time to talk.' },
  { outcome: 0, answers: true, seconds: 140, summary: 'Interested. Asked for the details by message.' },
  { outcome: 0, answers: true, seconds: 70, summary: 'Said yes right away.' },
  { outcome: 1, answers: true, seconds: 30, summary: 'Not now, thanks.' },
  { outcome: 2, answers: true, seconds: 25, summary: 'Was driving. Call again in the evening.' },
  { outcome: 'voicemail', answers: false, seconds: 12 },
  { outcome: 'no_answer', answers: false, seconds: 0 },
  { outcome: 'busy', answers: false, seconds: 0 },
  { outcome: 'talked_no_outcome', answers: true, seconds: 15, summary: 'The call ended after the greeting.' },
  { outcome: 'opted_out', answers: true, seconds: 20, summary: 'Asked not to be called again.' },
];

interface ActiveCall {
  id: string;
  campaign: Campaign;
  contact: Contact;
  ending: Ending;
  hold: { settle(cents: number): void };
  heldCents: number;
  answeredAt: string;
  /** Time of the call's next change: it is answered, or it ends. */
  next: number;
}

export function openDialler(phone: Phone, callingOf: (owner: string) => Calling) {
  const calls = new Set<ActiveCall>();
  const running = new Map<Campaign, number>();
  let timer: ReturnType<typeof setInterval> | undefined;
  let keepsHours = false;

  function follow() {
    timer ??= setInterval(tick, TICK_MS).unref();
  }

  function tick() {
    const now = Date.now();
    for (const call of calls) if (call.next <= now) proceed(call, now);
    for (const campaign of running.keys()) {
      if (campaign.status === 'running') dial(campaign, now);
      if (campaign.status !== 'running') running.delete(campaign);
    }
    if (calls.size || running.size) return;
    clearInterval(timer);
    timer = undefined;
  }

  const callsOf = (campaign: Campaign) => [...calls].filter((call) => call.campaign === campaign);

  function pause(campaign: Campaign, reason: string, status: Campaign['status'] = 'paused') {
    Object.assign(campaign, { status, reason });
  }

  /** Starts the calls that are due, as many as the campaign's pace and its limit of parallel calls allow. */
  function dial(campaign: Campaign, now: number) {
    const { config, contacts, owner } = campaign;
    const most = Math.min(config.max_concurrent, LINES);
    for (;;) {
      const active = callsOf(campaign);
      if (!contacts.some(isLeft)) return pause(campaign, 'all_contacts_done', 'completed');
      if (active.length >= most || (running.get(campaign) ?? 0) > now) return;
      if (keepsHours && !isOpen(config, now)) return;
      const contact = contacts.find(({ status, due }) => status === 'pending' && due <= now);
      if (!contact) return;
      const barrier = barrierFor(campaign, contact);
      if (barrier) {
        Object.assign(contact, barrier, { updated: now });
        continue;
      }
      if (!phone.isOpen()) return pause(campaign, 'disabled');
      const lines = phone.numbersOf(owner).filter(({ status }) => status === 'active');
      if (!lines.some(({ phone_number }) => config.caller_numbers.includes(phone_number)))
        return pause(campaign, 'no_agent_number');

      const cents = callCost(contact.phone, config.max_call_seconds);
      const spent = [...contacts.map((one) => one.cents), ...active.map((call) => call.heldCents)];
      const total = spent.reduce((sum, one) => sum + one, 0);
      if (config.budget_usd && total + cents > config.budget_usd * 100) {
        if (!active.length) pause(campaign, 'budget_reached');
        return;
      }
      const id = `call-${randomUUID().slice(0, 8)}`;
      const hold = phone.hold(owner, cents, id);
      if (!hold) return pause(campaign, 'no_balance');

      Object.assign(contact, { status: 'dialing', attempts: contact.attempts + 1, updated: now });
      contact.variant ||= variantFor(campaign, contacts.indexOf(contact));
      const ending = ENDINGS[Number(contact.phone.at(-1))]!;
      calls.add({
        id,
        campaign,
        contact,
        ending,
        hold,
        heldCents: cents,
        answeredAt: '',
        next: now + RINGS_MS,
      });
      running.set(
        campaign,
        Math.max(running.get(campaign) ?? 0, now - TICK_MS) + 1000 / config.calls_per_second,
      );
    }
  }

  function barrierFor({ config, owner }: Campaign, { phone: number, consent, consent_source }: Contact) {
    if (callingOf(owner).doNotCall.some((one) => one.phone === number)) return { status: 'dnc' };
    const isMissing = isMarketing(config)
      ? !consent || !acceptedSources.includes(consent_source)
      : config.require_consent && !consent;
    return isMissing ? { status: 'skipped', outcome: 'no_consent' } : undefined;
  }

  function proceed(call: ActiveCall, now: number) {
    const { contact, campaign, ending, hold } = call;
    if (ending.answers && !call.answeredAt) {
      Object.assign(contact, { status: 'in_call', wasAnswered: true, updated: now });
      Object.assign(call, { answeredAt: timeNow(), next: now + TALKS_MS });
      return;
    }
    calls.delete(call);
    const seconds = Math.min(ending.seconds, campaign.config.max_call_seconds);
    const cents = seconds ? callCost(contact.phone, seconds) : 0;
    hold.settle(cents);
    contact.cents += cents;
    contact.updated = now;

    const { outcomes, max_attempts, retry_after_minutes } = campaign.config;
    const { outcome, summary = '' } = ending;
    const ended = typeof outcome === 'string' ? outcome : (outcomes[outcome] ?? outcomes[0])!.id;
    const isTriedAgain = contact.attempts < max_attempts && campaign.status !== 'stopped';
    if (!ending.answers && isTriedAgain) {
      Object.assign(contact, { status: 'pending', due: now + (retry_after_minutes / 60) * HOUR_MS });
      return;
    }
    Object.assign(contact, { status: 'done', outcome: ended, summary });
    if (ended === 'opted_out') {
      contact.status = 'dnc';
      forbid(callingOf(campaign.owner), contact.phone, 'call', timeNow());
    }
  }

  return {
    start(campaign: Campaign) {
      Object.assign(campaign, { status: 'running', reason: 'owner' });
      running.set(campaign, 0);
      follow();
    },
    activeCallsOf: (campaign: Campaign) =>
      callsOf(campaign).map(({ id, contact, answeredAt }) => ({
        call_id: id,
        name: contact.name,
        phone: contact.phone,
        answered_at: answeredAt || null,
        variant: contact.variant,
      })),
    /** Sets whether calls at night wait for the next morning, as on a real platform. */
    keepHours: (isKept: boolean) => void (keepsHours = isKept),
    hoursAreKept: () => keepsHours,
    end: () => clearInterval(timer),
  };
}

const variantFor = ({ config: { variants } }: Campaign, at: number) => {
  const total = variants.reduce((sum, { weight }) => sum + weight, 0);
  let place = (at * 37) % total;
  return (variants.find(({ weight }) => (place -= weight) < 0) ?? variants[0])!.id;
};

function isOpen({ windows, timezone }: Campaign['config'], now: number) {
  const { weekday, h, mi } = partsInZone(now, timezone);
  const time = [h, mi].map((part) => String(part).padStart(2, '0')).join(':');
  return windows.some(
    ({ days, start, end }) => days.includes((weekday + 6) % 7) && start <= time && time < end,
  );
}
