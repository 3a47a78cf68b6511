// All that a mounted screen uses beside its own nodes. Timers, listeners and dialogs that it starts through its context
// end when the owner leaves the screen.
//
// Calls that the owner began go on, in the business in which they were begun; a failure then shows at the foot of the
// window. `ctx.window` leads to the window and to other screens; `ctx.later`, `every`, `listen` and `objectUrl` replace
// the page's own timers and listeners. Never give a secret to `ctx.cached`.
import type { Route } from '../../../shared/platform-path.ts';
import { toast, type ToastKind } from '../../controls/toast.ts';
import { lateFailureText, toastFailure } from '../../controls/late-failures.ts';
import type { CopyPlace } from '../../controls/working-copy.ts';
import { chooseFiles, saveFile } from '../../shared/page-files.ts';
import { qv2In } from '../../shared/qv2.ts';
import { lookupLanguage, t } from '../../words/lookup.ts';
import { errorText } from './failed-call.ts';
import { lifeOf } from './life.ts';
import { platformCalls } from './platform-calls.ts';
import { rememberedAnswers } from './remembered-answers.ts';
import type { MountedScreen, ScreenOpening } from './screen.ts';
import { screenDialogs } from './screen-dialogs.ts';
import { screenStreams } from './streams.ts';

/** What a screen's `index.ts` exports. */
export interface Screen {
  /** The screen's texts, which are loaded in the owner's language before the screen is mounted. */
  words?: { load(): Promise<void> };
  /** Builds the screen into `root`, an empty element, and returns at once; data is loaded afterwards. */
  mount(root: HTMLElement, ctx: ScreenContext): MountedScreen | void;
}

export type ScreenContext = ReturnType<typeof makeCtx>;

export function makeCtx(opening: ScreenOpening, signal: AbortSignal) {
  const { name, title, owner, business, argument, paths, webBase, window } = opening;
  return {
    name,
    /** The screen's name in the owner's language. */
    title: () => t(title),
    /**
     * Where the owner's unsaved changes to a record are kept, by the record's kind and id; a new record has no id yet.
     * Give a `path` if somebody else may delete the record: the route that returns it, or the route of the list that
     * holds it, followed by `#id`.
     */
    copyOf: (kind: string, id = '', path?: Route): CopyPlace => ({
      id: [owner, business, name, kind, id].join('|'),
      ...{ isRecord: !!id, name: title, at: id && path ? { business, path } : undefined },
    }),
    /** The id of the signed-in owner. */
    owner,
    business,
    argument,
    paths,
    webBase,
    window,
    /** Aborted when the owner leaves the screen. */
    signal,
    // a change of language builds the screen anew, so these two values never change
    lang: lookupLanguage(),
    rtl: document.dir === 'rtl',
    /** Shows a notice. An error that comes after the owner has left the screen also names the screen. */
    toast(text: string, kind?: ToastKind, ms?: number) {
      toast(kind === 'error' && signal.aborted ? lateFailureText(t(title), text) : text, kind, ms);
    },
    /** Shows a notice about an error that a call has thrown, unless the owner was already told of the same error. */
    toastFailure(failure: unknown, text = errorText(failure), ms?: number) {
      toastFailure(failure, signal.aborted ? lateFailureText(t(title), text) : text, ms);
    },
    chooseFiles,
    saveFile,
    ...lifeOf(signal),
    ...platformCalls(opening, signal),
    ...screenStreams(name, qv2In(business), signal),
    ...rememberedAnswers(opening, signal),
    ...screenDialogs(signal),
  };
}
