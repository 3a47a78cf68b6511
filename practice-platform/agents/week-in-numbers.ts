import { quoted, type Script } from './script.ts';

/** Answers at once, with a list and a table. */
export const weekInNumbers: Script = async function* ({ message }) {
  yield { step: 'Reading this week’s orders' };
  yield {
    say: `You wrote: ${quoted(message)}. I’m a practice agent, so here’s a sample week.

- Saturday was the best day.
- Two customers asked for an invoice.
- Nothing is overdue.

| Day | Orders | Income |
|---|---|---|
| Thursday | 14 | 820 |
| Friday | 22 | 1,310 |
| Saturday | 31 | 1,975 |
`,
  };
};
