// Bots that join a meeting by its link, stay for some seconds and bring back a transcript.
import { randomUUID } from 'node:crypto';
import type { Account } from '../accounts/accounts.ts';
import type { Plans } from '../credits-and-budgets/plan.ts';
import { asText, Refusal, timeAt, timeIn, type Call, type Routes } from '../server/routes.ts';
import type { BrainLookup } from './brain-lookup.ts';

interface Bot {
  id: string;
  url: string;
  title: string;
  begunAt: number;
  /** Whether the transcript is a single text. Otherwise it is a list of parts with words. */
  asText: boolean;
  summarizedAt?: number;
}

const STAGES: [until: number, status: string][] = [
  [1500, 'joining_call'],
  [6000, 'in_call_recording'],
  [8000, 'call_ended'],
];
const SUMMARY_MS = 2000;

const parts = [
  { name: 'Dana Levi', words: 'Thanks for joining. The terrace opens in May.' },
  { name: 'Eva Stern', words: 'Then you need forty kilograms of flour more each week.' },
  { name: 'Dana Levi', words: 'Yes, from the first week of May. Please send a new offer by Friday.' },
];

const summary = {
  summary: 'Dana and Eva agreed on **more flour from May** on.',
  action_items: ['Eva sends a new offer by Friday', { text: 'Dana checks the storage room' }],
  decisions: [{ item: 'Forty kilograms more each week' }],
  participants: ['Dana Levi', 'Eva Stern'],
  total_words: parts.flatMap(({ words }) => words.split(' ')).length,
};

const readyBots = (): Bot[] => [
  {
    id: 'bot-flour',
    url: 'https://meet.practice.example/flour',
    title: 'Flour for the summer',
    begunAt: Date.parse(timeIn(-26)),
    asText: false,
    summarizedAt: 1,
  },
  {
    id: 'bot-team',
    url: 'https://meet.practice.example/team',
    title: '',
    begunAt: Date.parse(timeIn(-75)),
    asText: true,
  },
];

export function meetingRoutes({ accountOf, brainOf }: BrainLookup, { planOf }: Plans) {
  const bots = new Map<Account, Bot[]>();
  const service = { isOn: true };

  function botsOf(call: Call) {
    const account = accountOf(call);
    const own = bots.get(account) ?? (account.id === 'owner-dana' ? readyBots() : []);
    bots.set(account, own);
    return own;
  }

  function botOf(call: Call) {
    const bot = botsOf(call).find(({ id }) => id === call.ids.bot);
    if (!bot) throw new Refusal(404, 'Meeting not found');
    return bot;
  }

  function statusOf({ begunAt, url }: Bot) {
    const age = Date.now() - begunAt;
    const stage = STAGES.find(([until]) => age < until);
    // a meeting with "broken" in its link never lets the bot in
    if (url.includes('broken') && age > 1500) return 'fatal';
    return stage?.[1] ?? 'done';
  }

  const isSummarized = ({ summarizedAt }: Bot) => !!summarizedAt && Date.now() >= summarizedAt + SUMMARY_MS;

  const routes: Routes = {
    'POST /api/meetings/join': (call) => {
      brainOf(call);
      const url = asText(call.body.meetingUrl);
      if (planOf(accountOf(call)).id === 'free') throw new Refusal(402, 'Meeting bots need a paid plan');
      if (!service.isOn) throw new Refusal(503, 'The meeting service is down');
      if (!/^https:\/\/\S+\.\S+/.test(url)) throw new Refusal(422, 'This is not a meeting link.');
      const own = botsOf(call);
      if (own.some((bot) => bot.url === url && !['done', 'fatal'].includes(statusOf(bot))))
        throw new Refusal(409, 'A bot is on its way to this meeting');
      own.unshift({
        id: `bot-${randomUUID()}`,
        url,
        title: '',
        begunAt: Date.now(),
        asText: own.length % 2 > 0,
      });
      return {};
    },
    'GET /api/meetings/log': (call) => ({
      body: {
        meetings: botsOf(call).map((bot) => {
          const status = statusOf(bot);
          return {
            bot_id: bot.id,
            meeting_url: bot.url,
            status,
            created_date: timeAt(bot.begunAt),
            recall_data: bot.title ? { meeting_metadata: { data: { title: bot.title } } } : {},
            has_transcript: status === 'done',
            ai_summary: isSummarized(bot) ? summary : null,
            is_summarizing: !!bot.summarizedAt && !isSummarized(bot),
          };
        }),
      },
    }),
    'POST /api/meetings/{bot}/summarize': (call) => {
      botOf(call).summarizedAt = Date.now();
      return {};
    },
    'DELETE /api/meetings/{bot}': (call) => {
      const own = botsOf(call);
      own.splice(own.indexOf(botOf(call)), 1);
      return {};
    },
    'GET /api/meetings/{bot}/transcript': (call) => {
      const bot = botOf(call);
      const lines = parts.map(({ name, words }) => `${name}: ${words}`).join('\n\n');
      const inWords = parts.map(({ name, words }) => ({
        name,
        words: words.split(' ').map((text) => ({ text })),
      }));
      return {
        body: {
          ai_summary: isSummarized(bot) ? summary : null,
          transcript: bot.asText ? lines : inWords,
        },
      };
    },
  };
  return { routes, service };
}
