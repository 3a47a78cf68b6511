// Keeps track of unsaved work in editors. Editors register it here. Code that would close an editor calls `mayDropWork`
// first: drafts are saved, and the owner is asked about the rest.
import { listeners } from './listeners.ts';
import { answerTo } from './under-way.ts';

export interface UnsavedWork {
  /** The name by which the owner knows the work, such as the name of a flow. */
  name(): string;
  /** Saves everything as a draft. The owner is asked about work without `save`, and about work whose save fails. */
  save?(): Promise<unknown>;
  /** True if the editor restores the work in any screen, business or language: only closing the window loses it. */
  outlivesScreens?: boolean;
  /** Set for screens in `web-screens/`, which aren't rebuilt for another language while they have unsaved work. */
  screenElement?: Element;
  /** True if the next window restores the work from this computer: only a sign-out would lose it. */
  outlivesWindow?: boolean;
  /**
   * For things that the owner doesn't edit: "coming" is still being made, "uncopied" is shown only once, and "running" are
   * agents' commands.
   */
  kind?: 'coming' | 'uncopied' | 'running';
}

/** The names of everything that would be lost. */
export interface AtStake extends Record<'unsaved' | 'coming' | 'uncopied' | 'running', string[]> {
  /**
   * Set if all unsaved work is being sent: there are no names then, and the owner is asked only whether to leave before
   * the answer has come. Fires with the first answer, which closes the question.
   */
  answered?: AbortSignal;
}

/** Returns true if the owner agrees to lose the work. */
type Question = (atStake: AtStake) => Promise<boolean>;

/** Longer than any successful save takes. */
const SAVE_WITHIN_MS = 15_000;

const NOTHING: AtStake = { unsaved: [], coming: [], uncopied: [], running: [] };

const held = new Set<UnsavedWork>();
const changed = listeners();
const asking = listeners();
const finders: (() => Promise<string[]>)[] = [];
let question: Question = () => Promise.resolve(true);

export const onUnsavedWork = changed.add;
/** Adds a listener that is called before the owner is asked, so that waiting changes can be written to disk first. */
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

const isOnlyHere = ({ outlivesWindow }: UnsavedWork) => !outlivesWindow;

/** Asks the owner about unsaved work before the page closes. False if the owner wants to keep it: don't close then. */
export const mayDropWork = askedOnce(() => {
  asking.tell();
  return [...held].filter(isOnlyHere);
});

/** Asks the owner about unsaved work before a sign-out, which also deletes the work stored on this computer. */
export const mayEndAccount = askedOnce(async () => {
  const found = (await Promise.all(finders.map((find) => find()))).flat();
  // `held` is read after the finders have run, since they also end work whose record is gone or was saved after all
  const own = [...held].filter((work) => !isFoundOnDisk(work));
  const names = new Set(own.filter(isEdited).map((work) => work.name()));
  return [...own, ...found.filter((name) => !names.has(name)).map((name) => ({ name: () => name }))];
});

/** `find` returns the names of unsaved work that is stored on this computer, even if no editor has it open. */
export const findStoredWork = (find: () => Promise<string[]>) => void finders.push(find);

/** Asks the owner before another business is opened, which loses all work that isn't marked as `outlivesScreens`. */
export const mayRebuildScreens = askedOnce(() => [...held].filter(isOfScreen));

/** Asks the owner before only the open screen is rebuilt. Screens in the background keep their work. */
export const mayRebuildThisScreen = askedOnce(() =>
  [...held].filter((work) => isOfScreen(work) && work.screenElement?.isConnected !== false),
);

export const mayChangeLanguage = askedOnce(() =>
  [...held].filter((work) => isOfScreen(work) && !work.screenElement),
);

export const holdsWorkIn = (box: Element) => [...held].some((work) => work.screenElement === box);

/**
 * Whether it's work in a screen of `web-screens/` that is also stored on disk, where `findStoredWork` finds it before a
 * sign-out.
 */
const isFoundOnDisk = ({ screenElement, outlivesWindow }: UnsavedWork) => !!screenElement && !!outlivesWindow;

const isEdited = ({ kind }: UnsavedWork) => !kind;

const isOfScreen = ({ outlivesScreens }: UnsavedWork) => !outlivesScreens;

/** Asks the owner only one question at a time: a second call gets the owner's answer to the first. */
function askedOnce(atStake: () => UnsavedWork[] | Promise<UnsavedWork[]>) {
  let answer: Promise<boolean> | undefined;
  const ask = async () => settle(await atStake());
  return () => (answer ??= ask().finally(() => (answer = undefined)));
}

/** Asks the owner before a single editor is replaced by another one. */
export const mayDropThis = (work: UnsavedWork) => (held.has(work) ? settle([work]) : Promise.resolve(true));

/** For text that its form stores itself, without registering it here: asks the owner before the text is replaced. */
export const mayReplace = (name: string) => question({ ...NOTHING, unsaved: [name] });

/** Saves drafts and asks about the rest. If the rest is being sent, asks only whether to leave before that is done. */
async function settle(all: UnsavedWork[]): Promise<boolean> {
  const before = new Set(held);
  // saving one piece of work may have saved others too
  const unsaved = (await saveDrafts(all)).filter((work) => held.has(work) || !before.has(work));
  const answers = unsaved.flatMap((work) => answerTo(work) ?? []);
  const left = unsaved.filter((work) => !answerTo(work));
  if (!left.length && answers.length) {
    const answered = AbortSignal.any(answers);
    const isLeft = await question({ ...NOTHING, answered });
    return isLeft || (answered.aborted && settle(unsaved.filter((work) => held.has(work))));
  }
  /** without duplicates, since the same editor may have work in several businesses */
  const namesOf = (wanted: UnsavedWork['kind']) => [
    ...new Set(left.filter(({ kind }) => kind === wanted).map((work) => work.name())),
  ];
  const atStake = {
    unsaved: namesOf(undefined),
    coming: namesOf('coming'),
    uncopied: namesOf('uncopied'),
    running: namesOf('running'),
  };
  return !left.length || question(atStake);
}

/** Saves all drafts. Returns the work that couldn't be saved. */
export async function saveDrafts(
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
