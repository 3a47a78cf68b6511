// Reads a list again if it was requested before a change of the owner's and arrived after it.

/** How many changes the platform has answered in this window. */
let changes = 0;

/** Counts a change once it was answered. Every way to send one from a screen has to call this. */
export function countChange(method: string, answer: Promise<unknown>) {
  if (method === 'GET' || method === 'ASK') return; // these change nothing
  const count = () => void changes++;
  answer.then(count, count);
}

/** Reads, and once more if the owner has changed something meanwhile, which the first answer may not contain. */
export async function readUpToDate<Answer>(load: () => Promise<Answer>, isWanted: () => boolean) {
  const before = changes;
  const first = await load();
  return before === changes || !isWanted() ? first : load();
}
