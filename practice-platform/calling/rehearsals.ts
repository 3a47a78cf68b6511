// A test call of a campaign to its owner, who always answers.
import { randomUUID } from 'node:crypto';
import { timeNow } from '../server/routes.ts';
import type { Campaign, Rehearsal } from './records.ts';

const OWNERS_PHONE = '+12125550177';
const STEP_MS = 900;

/** Begins a test call and returns the number that is called. The call continues by itself, one turn per step. */
export function beginRehearsal({ config, rehearsals }: Campaign): string {
  const { agent_name, business_name, goal } = config.agent;
  const isHebrew = config.language === 'he';
  const turns = isHebrew
    ? [
        ['agent', `שלום, מדברת ${agent_name || 'הסוכנת'} מ${business_name}. יש לך דקה?`],
        ['owner', 'כן, בבקשה.'],
        ['agent', `תודה. ${goal}`],
        ['owner', 'נשמע טוב.'],
      ]
    : [
        [
          'agent',
          `Hi, this is ${agent_name || 'the assistant'} from ${business_name}. Do you have a minute?`,
        ],
        ['owner', 'Yes, go ahead.'],
        ['agent', `Thanks. ${goal}`],
        ['owner', 'Sounds good.'],
      ];
  const call: Rehearsal = {
    call_id: `rehearsal-${randomUUID().slice(0, 8)}`,
    created_at: timeNow(),
    status: 'dialing',
    duration_seconds: 0,
    transcript: [],
  };
  rehearsals.unshift(call);
  const step = setInterval(() => {
    const [role = '', text = ''] = turns[call.transcript.length] ?? [];
    if (text) {
      call.status = 'in_progress';
      call.transcript.push({ role, text });
      return;
    }
    Object.assign(call, { status: 'completed', duration_seconds: 34 });
    clearInterval(step);
  }, STEP_MS).unref();
  return OWNERS_PHONE;
}
