// What the owner has begun in an editor and nobody has stored yet. An editor says so here. Whatever would end the
// editor asks `mayDropWork` first: a draft is saved, and the owner decides about the rest.
import { listeners } from './listeners.ts';

export interface UnsavedWork {
  /** As the owner calls it, such as the name of a flow. */
  name(): string;
  /** Stores all of it as a draft. Work without a draft is always asked about, and so is work whose save fails. */
  save?(): Promise<unknown>;
}

/** True when the owner lets go of the work of these names. */
type Question = (names: string[]) => Promise<boolean>;

/** Longer than any save that goes well. */
const SAVE_WITHIN_MS = 15_000;

const held = new Set<UnsavedWork>();
const changed = listeners();
let question: Question = () => Promise.resolve(true);
let answer: Promise<boolean> | undefined;

export const onUnsavedWork = changed.add;
export const hasUnsavedWork = () => held.size > 0;
export const askAboutWork = (ask: Question) => void (question = ask);

export function holdWork(work: UnsavedWork) {
  if (held.has(work)) return;
  held.add(work);
  changed.tell();
}

export function releaseWork(work: UnsavedWork) {
  if (held.delete(work)) changed.tell();
}

/** False: the owner stays, and nothing may change. Asked again meanwhile, the question is the same one. */
export function mayDropWork(): Promise<boolean> {
  return (answer ??= settle([...held]).finally(() => (answer = undefined)));
}

/** For one editor that is to make room for another. */
export const mayDropThis = (work: UnsavedWork) => (held.has(work) ? settle([work]) : Promise.resolve(true));

async function settle(all: UnsavedWork[]) {
  const left = await unsavedAfter(all);
  return !left.length || question(left.map((work) => work.name()));
}

/** Saves every draft, and answers what still stands nowhere else. */
export async function unsavedAfter(all: Iterable<UnsavedWork> = held): Promise<UnsavedWork[]> {
  const saved = await Promise.all([...all].map(async (work) => ((await isSaved(work)) ? [] : [work])));
  return saved.flat();
}

async function isSaved({ save }: UnsavedWork) {
  if (!save) return false;
  const late = new Promise<false>((resolve) => setTimeout(resolve, SAVE_WITHIN_MS, false));
  const done = save().then(
    () => true,
    () => false,
  );
  return Promise.race([done, late]);
}
