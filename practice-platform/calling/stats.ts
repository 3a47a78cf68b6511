import { isLeft, type Campaign, type Contact } from './records.ts';

export const countsOf = ({ contacts }: Campaign) => ({
  contacts: contacts.length,
  answered: contacts.filter(({ wasAnswered }) => wasAnswered).length,
});

const share = (part: number, whole: number) => (whole ? part / whole : 0);
const sum = (numbers: number[]) => numbers.reduce((total, one) => total + one, 0);

function tally(values: string[]): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const value of values) if (value) counts[value] = (counts[value] ?? 0) + 1;
  return counts;
}

export function statsOf({ contacts, config }: Campaign) {
  const successes = config.outcomes.filter(({ success }) => success).map(({ id }) => id);
  const figuresOf = (some: Contact[]) => {
    const called = some.filter(({ attempts, status }) => attempts && !isLeft({ status } as Contact));
    const answered = some.filter(({ wasAnswered }) => wasAnswered).length;
    const won = some.filter(({ outcome }) => successes.includes(outcome)).length;
    const dollars = sum(some.map(({ cents }) => cents)) / 100;
    return {
      ...{ contacts: some.length, answered, successes: won, cost_usd: dollars },
      answer_rate: share(answered, Math.max(called.length, answered)),
      success_rate: share(won, answered),
    };
  };
  const totals = figuresOf(contacts);
  return {
    totals: {
      ...totals,
      consented: contacts.filter(({ consent }) => consent).length,
      attempts: sum(contacts.map(({ attempts }) => attempts)),
      budget_usd: config.budget_usd,
      cost_per_success_usd: totals.successes ? totals.cost_usd / totals.successes : null,
    },
    by_status: tally(contacts.map(({ status }) => status)),
    by_outcome: tally(contacts.map(({ outcome }) => outcome)),
    variants: config.variants.map(({ id }) => {
      const {
        cost_usd,
        answer_rate,
        success_rate,
        contacts: count,
      } = figuresOf(contacts.filter(({ variant }) => variant === id));
      return { variant: id, contacts: count, answer_rate, success_rate, cost_usd };
    }),
  };
}
