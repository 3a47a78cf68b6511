import type { Script } from '../agents/script.ts';

const LONG_CHARACTERS = 20_000;
const LONG_MS = 4000;

/** A report with tables and code, split at arbitrary places, even inside formatting marks. */
export const long = (pieces = 1000): Script =>
  async function* () {
    const text = longReport();
    const count = Math.min(Math.ceil(pieces), text.length);
    const border = (index: number) => Math.round((index * text.length) / count);
    const say = Array.from({ length: count }, (_, index) => text.slice(border(index), border(index + 1)));
    yield { say, every: LONG_MS / count };
  };

/**
 * The same reply as in the scene `long`, but the run stays active for a minute: a reader who returns has to catch up
 * with all of it.
 */
export const backlog = (pieces = 5000): Script =>
  async function* (task) {
    yield* long(pieces)(task);
    await task.pause(60_000);
  };

export const slow = (pieces = 60): Script =>
  async function* () {
    yield { say: numberedPieces(1, pieces), every: 1000 };
  };

/** "Piece 1. ", "Piece 2. ", …, so that missing or repeated pieces are obvious. */
export const numberedPieces = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, index) => `Piece ${first + index}. `);

export function longReport(): string {
  const ending = '\n\nThat’s the full report.';
  const room = LONG_CHARACTERS - ending.length;
  let text = '';
  for (let week = 1; text.length + chapter(week).length <= room; week++) text += chapter(week);
  return text.padEnd(room, 'Nothing else happened in these weeks. ') + ending;
}

const chapter = (week: number) => `## Week ${week}

The bakery took **${120 + week * 7} orders** in week ${week}, most of them before nine in the morning. Rye bread sold out twice, and the *café* was full on Saturday. The figures come from \`orders.csv\`.

- Flour was delivered on time.
- ${2 + (week % 4)} customers asked for an invoice.

| Day | Orders | Income |
|---|---|---|
| Thursday | ${14 + week} | ${820 + week * 11} |
| Friday | ${22 + week} | ${1310 + week * 13} |
| Saturday | ${31 + week} | ${1975 + week * 17} |

\`\`\`js
const week${week} = orders.filter((order) => order.week === ${week});
console.log(week${week}.reduce((sum, order) => sum + order.total, 0));
\`\`\`

`;
