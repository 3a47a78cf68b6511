// Reads a list again if it was requested before a change of the owner's and arrived after it.

/** How many changes the platform has answered in this window. */
let changes = 0;

/** Counts a change once it was answered. Every way to send one from a screen has to call this. */
export function countChange(method: string, answer: Promise<unknown>) {
  if (method === 'GET' || method === 'ASK') return; // these change nothing
  const count = () => void changes++;
  answer.then(count, count);
}

/** The most times that a list is read before it is shown, if the owner makes one change after another. */
const MOST_READINGS = 4;

/** Reads with `load`. If a change of the owner's was answered meanwhile, the result may lack it, so it reads again. */
export async function readUpToDate<Answer>(load: () => Promise<Answer>, isWanted: () => boolean) {
  for (let count = 1; ; count++) {
    const before = changes;
    const answer = await load();
    if (before === changes || count === MOST_READINGS || !isWanted()) return answer;
  }
}
