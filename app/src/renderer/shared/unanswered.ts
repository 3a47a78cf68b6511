// A change that left and was never answered: it may have been done. Where the app can look, it looks.
import { MARK, messageOf } from '../../shared/error-mark.ts';
import { CHECK_FIRST, DECIDED_BEFORE, NO_ANSWER } from '../../shared/no-answer.ts';
import { qv2 } from './qv2.ts';

/** Also of a failure that a screen has put into words of its own, if that has the `code`. */
const codeOf = (failure: unknown) => Object(failure).code ?? MARK.exec(messageOf(failure))?.[2];

export const isUnanswered = (failure: unknown) => codeOf(failure) === NO_ANSWER;
/** Also when the owner was asked, and looks first. */
export const isUnsure = (failure: unknown) => [NO_ANSWER, CHECK_FIRST].includes(codeOf(failure));
/** Of a decision: another one had arrived already, and nothing waits any more. */
export const isDecidedBefore = (failure: unknown) => codeOf(failure) === DECIDED_BEFORE;

/** A busy platform may still be at it. */
const LOOKS_AFTER_MS = [0, 1500, 4000];

/**
 * Does a change. When no answer came, `look` reads what has become of it, and what it finds counts as the answer. Finding
 * nothing proves nothing: the failure stays, and before the same is done again the owner is asked. `path` is where the
 * change goes.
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
 * The same for what leaves the same behind however often it comes, such as a pause: one look is enough, and the owner can
 * press it again at once.
 */
export async function orIsSo(change: () => Promise<unknown>, isSo: () => Promise<boolean>): Promise<void> {
  try {
    await change();
  } catch (failure) {
    if (!isUnanswered(failure) || !(await isSo().catch(() => false))) throw failure;
  }
}

/** Whether a record of the platform is the one that was sent: what it has of the same names is equal. */
export function isAsSent(record: unknown, sent: object): boolean {
  const held = Object(record) as Record<string, unknown>;
  const names = Object.keys(sent).filter((name) => name in held);
  return names.length > 0 && names.every((name) => isEqual(held[name], (sent as typeof held)[name]));
}

const isEqual = (one: unknown, other: unknown) => JSON.stringify(one ?? '') === JSON.stringify(other ?? '');

/**
 * A `look` for what joins a list: the new one that fits. `before` is what the list held, and without that nobody can tell
 * what is new.
 */
export const newIn =
  <Item extends { id: string }>(
    before: Item[] | undefined,
    list: () => Promise<Item[]>,
    fits: (item: Item) => boolean,
  ) =>
  async () =>
    before && (await list()).find((item) => fits(item) && !before.some(({ id }) => id === item.id));
