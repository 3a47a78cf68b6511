// What the owner has begun in an editor and nobody has stored yet. An editor says so here. Whatever would end the
// editor asks `mayDropWork` first: a draft is saved, and the owner decides about the rest.
import { listeners } from './listeners.ts';
import { answerTo } from './under-way.ts';

export interface UnsavedWork {
  /** As the owner calls it, such as the name of a flow. */
  name(): string;
  /** Stores all of it as a draft. Work without a draft is always asked about, and so is work whose save fails. */
  save?(): Promise<unknown>;
  /** Its editor finds it again after another screen, business or language: only the window's end would lose it. */
  waits?: boolean;
  /** The box of a screen that sleeps while the owner is elsewhere, and takes the work along into another language. */
  box?: Element;
  /** It stands on this computer too, and is found again by the next window: only a sign-out would lose it. */
  isStored?: boolean;
  /** Nobody edits it: it is being made for the owner, or was told only once, and stands in this window alone. */
  kind?: 'coming' | 'uncopied';
}

/** What would be lost, by name. */
export interface AtStake extends Record<'unsaved' | 'coming' | 'uncopied', string[]> {
  /** Nothing would be: all of it is being saved. Fires when it has its answer, and the question then goes. */
  answered?: AbortSignal;
}

/** True when the owner lets go of it. */
type Question = (atStake: AtStake) => Promise<boolean>;

/** Longer than any save that goes well. */
const SAVE_WITHIN_MS = 15_000;

const held = new Set<UnsavedWork>();
const changed = listeners();
const asking = listeners();
const finders: (() => Promise<string[]>)[] = [];
let question: Question = () => Promise.resolve(true);

export const onUnsavedWork = changed.add;
/** Told before the window's end asks: what waits to be written to the disk can be by then. */
export const beforeAsking = asking.add;
export const hasUnsavedWork = () => [...held].some(isOnlyHere);
export const askAboutWork = (ask: Question) => void (question = ask);

export function holdWork(work: UnsavedWork) {
  if (held.has(work)) return;
  held.add(work);
  changed.tell();
}

export function releaseWork(work: UnsavedWork) {
  if (held.delete(work)) changed.tell();
}

const isOnlyHere = ({ isStored }: UnsavedWork) => !isStored;

/** Before the window's page ends. False: the owner stays, and nothing may change. */
export const mayDropWork = askedOnce(() => {
  asking.tell();
  return [...held].filter(isOnlyHere);
});

/** The same before a sign-out, which leaves nothing of the account on this computer. */
export const mayEndAccount = askedOnce(async () => {
  const found = (await Promise.all(finders.map((find) => find()))).flat();
  const names = new Set([...held].filter(isEdited).map((work) => work.name()));
  return [...held, ...found.filter((name) => !names.has(name)).map((name) => ({ name: () => name }))];
});

/** `find` names what an earlier window has left on this computer, and nobody has opened since. */
export const findStoredWork = (find: () => Promise<string[]>) => void finders.push(find);

/** The same before another business opens, which builds every screen anew and leaves alone what waits. */
export const mayRebuildScreens = askedOnce(() => [...held].filter(isOfScreen));

/** Before the open screen alone is built anew: one that sleeps keeps its work. */
export const mayRebuildThisScreen = askedOnce(() =>
  [...held].filter((work) => isOfScreen(work) && work.box?.isConnected !== false),
);

export const mayChangeLanguage = askedOnce(() => [...held].filter((work) => isOfScreen(work) && !work.box));

export const holdsWorkIn = (box: Element) => [...held].some((work) => work.box === box);

const isEdited = ({ kind }: UnsavedWork) => !kind;

const isOfScreen = ({ waits }: UnsavedWork) => !waits;

/** Asked again meanwhile, the question is the same one. */
function askedOnce(atStake: () => UnsavedWork[] | Promise<UnsavedWork[]>) {
  let answer: Promise<boolean> | undefined;
  const ask = async () => settle(await atStake());
  return () => (answer ??= ask().finally(() => (answer = undefined)));
}

/** For one editor that is to make room for another. */
export const mayDropThis = (work: UnsavedWork) => (held.has(work) ? settle([work]) : Promise.resolve(true));

/** Before something else takes the place of a half-written text that nobody holds, since its form keeps it. */
export const mayReplace = (name: string) => question({ unsaved: [name], coming: [], uncopied: [] });

/** Work that is `begin`ning to be saved is no longer the owner's alone: leaving takes nothing back. */
async function settle(all: UnsavedWork[]): Promise<boolean> {
  const before = new Set(held);
  // a save may have taken more with it
  const unsaved = (await unsavedAfter(all)).filter((work) => held.has(work) || !before.has(work));
  const answers = unsaved.flatMap((work) => answerTo(work) ?? []);
  const left = unsaved.filter((work) => !answerTo(work));
  if (!left.length && answers.length) {
    const answered = AbortSignal.any(answers);
    const isLeft = await question({ unsaved: [], coming: [], uncopied: [], answered });
    return isLeft || (answered.aborted && settle(unsaved.filter((work) => held.has(work))));
  }
  /** One place may hold something in each business. */
  const namesOf = (wanted: UnsavedWork['kind']) => [
    ...new Set(left.filter(({ kind }) => kind === wanted).map((work) => work.name())),
  ];
  const atStake = { unsaved: namesOf(undefined), coming: namesOf('coming'), uncopied: namesOf('uncopied') };
  return !left.length || question(atStake);
}

/** Saves every draft, and answers what still stands nowhere else. */
export async function unsavedAfter(
  all: Iterable<UnsavedWork> = [...held].filter(isOnlyHere),
): Promise<UnsavedWork[]> {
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
