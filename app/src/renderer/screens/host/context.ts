// All that a mounted screen uses beside its own nodes. Whatever it starts through its context ends when it leaves.
//
// What the owner began goes on after they have left, call by call and in the business in which it was begun; a failure
// is then told at the foot of the window. `ctx.window` leads into the window and to other screens, `ctx.later`,
// `every`, `listen` and `objectUrl` replace the page's own timers. Never give a secret to `ctx.cached`.
import type { Route } from '../../../shared/platform-path.ts';
import { toast, type ToastKind } from '../../controls/toast.ts';
import { unfinishedText } from '../../controls/unfinished.ts';
import type { CopyPlace } from '../../controls/working-copy.ts';
import { chooseFiles, saveFile } from '../../shared/page-files.ts';
import { qv2In } from '../../shared/qv2.ts';
import { lookupLanguage, t } from '../../words/lookup.ts';
import { fmtDate } from '../../words/relative-time.ts';
import { errorText } from './failed-call.ts';
import { lifeOf } from './life.ts';
import { platformCalls } from './platform-calls.ts';
import { rememberedAnswers } from './remembered-answers.ts';
import type { MountedScreen, ScreenOpening } from './screen.ts';
import { screenDialogs } from './screen-dialogs.ts';
import { screenStreams } from './streams.ts';

/** What a screen's `index.ts` exports. */
export interface Screen {
  /** Loaded in the owner's language before the mount. */
  words?: { load(): Promise<void> };
  /** Builds into an empty element of its own and answers at once; its data comes afterwards. */
  mount(root: HTMLElement, ctx: ScreenContext): MountedScreen | void;
}

export type ScreenContext = ReturnType<typeof makeCtx>;

export function makeCtx(opening: ScreenOpening, signal: AbortSignal) {
  const { name, title, owner, business, argument, paths, webBase, window } = opening;
  return {
    name,
    /** As the owner knows the screen. */
    title: () => t(title),
    /**
     * Where the working copy of one record is kept, by its kind and id. A form for a new one has none yet. `path` is where the
     * platform answers the record, or all of its kind with `#id`: needed where somebody else may delete it.
     */
    copyOf: (kind: string, id = '', path?: Route): CopyPlace => ({
      id: [owner, business, name, kind, id].join('|'),
      ...{ isRecord: !!id, name: title, at: id && path ? { business, path } : undefined },
    }),
    /** The id of who is signed in. */
    owner,
    business,
    argument,
    paths,
    webBase,
    window,
    /** Fires when the screen leaves. */
    signal,
    // a change of language builds the screen anew
    lang: lookupLanguage(),
    rtl: document.dir === 'rtl',
    /** A failure that comes once the owner is elsewhere says where it was begun. */
    toast(text: string, kind?: ToastKind, ms?: number) {
      toast(kind === 'error' && signal.aborted ? unfinishedText(t(title), text) : text, kind, ms);
    },
    fmtDate,
    errorText,
    chooseFiles,
    saveFile,
    ...lifeOf(signal),
    ...platformCalls(opening, signal),
    ...screenStreams(name, qv2In(business), signal),
    ...rememberedAnswers(opening, signal),
    ...screenDialogs(signal),
  };
}
