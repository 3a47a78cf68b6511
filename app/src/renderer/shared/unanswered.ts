// Handles changes that were sent but never answered. If possible, the app checks whether they were made.
import { MARK, messageOf } from '../../shared/error-mark.ts';
import { CHECK_FIRST, DECIDED_BEFORE, NO_ANSWER } from '../../shared/no-answer.ts';
import { qv2 } from './qv2.ts';

/** The failure's code, also if a screen has put the failure into its own words but kept `code`. */
const codeOf = (failure: unknown) => Object(failure).code ?? MARK.exec(messageOf(failure))?.[2];

export const isUnanswered = (failure: unknown) => codeOf(failure) === NO_ANSWER;
/** Whether it's unknown if a change was made: no answer came, or the owner wants to check on an earlier try first. */
export const isUnsure = (failure: unknown) => [NO_ANSWER, CHECK_FIRST].includes(codeOf(failure));
/** Whether an approval or refusal wasn't sent, because the request had already been decided differently. */
export const isDecidedBefore = (failure: unknown) => codeOf(failure) === DECIDED_BEFORE;

/** The pauses before each check, in milliseconds: a busy platform may still be working on the change. */
const LOOKS_AFTER_MS = [0, 1500, 4000];

/**
 * Makes a change. If no answer comes, `look` checks whether it was made, and its result counts as the answer. If it
 * finds nothing, the change may still have been made: the failure stays, and the owner is asked before it is repeated.
 * `path` is where the change is sent.
 */
export async function orFound<Answer>(
  path: string,
  change: () => Promise<Answer>,
  look: () => Promise<Answer | undefined>,
): Promise<Answer> {
  try {
    return await change();
  } catch (failure) {
    if (!isUnanswered(failure)) throw failure;
    for (const ms of LOOKS_AFTER_MS) {
      if (ms) await new Promise((resolve) => setTimeout(resolve, ms));
      const found = await look().catch(() => undefined);
      if (found === undefined) continue;
      await qv2.settleWrite(path);
      return found;
    }
    throw failure;
  }
}

/**
 * The longest wait for an answer to pausing a campaign. Until it is paused, the campaign goes on calling people, so the
 * owner must soon be able to try again.
 */
export const PAUSE_LIMIT_MS = 20_000;

/** Makes a change that is safe to repeat, such as a pause. If no answer comes, `isSo` checks once if it was made. */
export async function orIsSo(change: () => Promise<unknown>, isSo: () => Promise<boolean>): Promise<void> {
  try {
    await change();
  } catch (failure) {
    if (!isUnanswered(failure) || !(await isSo().catch(() => false))) throw failure;
  }
}

/** Whether a record has the values that were sent. Compares only fields that both have; false if there are none. */
export function isAsSent(record: unknown, sent: object): boolean {
  const held = Object(record) as Record<string, unknown>;
  const names = Object.keys(sent).filter((name) => name in held);
  return names.length > 0 && names.every((name) => isEqual(held[name], (sent as typeof held)[name]));
}

const isEqual = (one: unknown, other: unknown) => JSON.stringify(one ?? '') === JSON.stringify(other ?? '');

/** Makes the `look` of `orFound` for a new item: finds one that `fits` and that the list didn't have `before`. */
export const newIn =
  <Item extends { id: string }>(
    before: Item[] | undefined,
    list: () => Promise<Item[]>,
    fits: (item: Item) => boolean,
  ) =>
  async () =>
    before && (await list()).find((item) => fits(item) && !before.some(({ id }) => id === item.id));
