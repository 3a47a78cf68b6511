import { createHash } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';

const seed = process.env.QV_SHAKEN;
const asked: string[] = [];

/** With `QV_SHAKEN=1`, or another seed, each answer is up to 400 ms late, so that answers come in another order. */
export async function waitShaken(request: string) {
  if (!seed) return;
  asked.push(request);
  const times = asked.filter((one) => one === request).length; // the same request waits as long in the next run
  const chance = createHash('sha1').update(`${seed} ${request} ${times}`).digest()[0]! / 256;
  await pause(400 * chance, undefined, { ref: false });
}
