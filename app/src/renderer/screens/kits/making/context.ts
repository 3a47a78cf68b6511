// The context of a screen for making things, such as the video studio. It has the calls to the platform, dialogs, data
// to remember, and the owner's place in the screen. What the screen starts through it ends when the screen is left.
import type { MadeFile } from '../../../../shared/records/screen.ts';
import { qv2 } from '../../../shared/qv2.ts';
import {
  fill,
  openAddress,
  partOf,
  type Screen,
  type ScreenContext,
  type ScreenName,
} from '../../host/index.ts';
import { makingDialogs } from './dialogs.ts';
import { errorNote } from './elements.ts';
import { makingCalls } from './platform-calls.ts';
import { t } from './words.ts';

interface MakingScreen {
  /** The screen's texts, which are loaded in the owner's language before the screen is mounted. */
  words?: { load(): Promise<void> };
  /**
   * Builds into `root`. If building fails, now or later, an error with a retry button replaces the screen. The returned
   * `refresh` loads the data again; without it the screen is built anew.
   */
  mount(root: HTMLElement, ctx: MakingContext): { refresh(): unknown } | Promise<void> | void;
}

export type MakingContext = ReturnType<typeof contextOf>;

/** The address of the platform in use, for `absolute`. Known before a screen is mounted, unless it can't be read. */
let base = '';

/** What the `index.ts` of a studio exports: `export const { words, mount } = screen({ … })`. */
export function screen({ words, mount }: MakingScreen): Required<Screen> {
  async function learnBase() {
    base = await qv2.create.base().catch(() => base);
  }
  return {
    words: {
      async load() {
        const learning = learnBase();
        // only the first screen waits for the platform's address: after that, the address is known
        await Promise.all([words?.load(), !base && learning]);
      },
    },
    mount(root, host) {
      const ctx = contextOf(root, host);
      const placeOf = () => ctx.place;
      function fail(failure: unknown) {
        if (!ctx.alive) return;
        console.error(`The screen "${ctx.name}" was not built`, failure);
        fill(
          root,
          errorNote(failure, () => ctx.refresh(host.argument)),
        );
      }
      try {
        const built = mount(root, ctx);
        if (built && 'refresh' in built) return { refresh: built.refresh, placeOf };
        built?.catch(fail);
      } catch (failure) {
        fail(failure);
      }
      return { placeOf };
    },
  };
}

/** A context for a view that closes before its screen: what the view starts through `ctx` ends with `leave`. */
export function makingPart({ root, host }: MakingContext, place?: Parameters<typeof partOf>[1]) {
  const { ctx, leave } = partOf(host, place);
  return { ctx: contextOf(root, ctx), leave };
}

function contextOf(root: HTMLElement, host: ScreenContext) {
  const { name, business, lang, signal, kept, keep, forget, begun } = host;
  const { every, later, onLeave, newest, listen, whenOutdated, objectUrl } = host;
  let place = '';
  let handed: unknown = host.argument;

  return {
    /** The context that every screen has. Functions such as `loadedView` take this context. */
    host,
    root,
    ...{ name, business, lang, signal, kept, keep, forget, begun },
    ...{ every, later, onLeave, newest, listen, whenOutdated, objectUrl },
    /** Whether the screen is still open. Check this after every wait. */
    get alive() {
      return !signal.aborted;
    },
    /** Builds the screen from the start. The new screen gets `handed` from its `takeHandoff`. */
    refresh: (handed?: unknown) => host.window.buildAnew(handed),

    /** Where in the screen the owner is, in words: an app and a tab, or a document. */
    get place() {
      return place;
    },
    setPlace: (text = '') => void (place = text),

    /** Opens another screen, which gets `data` from its `takeHandoff`. */
    handoff: (name: ScreenName, data: unknown) => host.window.openScreen(name, data),
    /** What the opening screen passed. Only the first call gets it. */
    takeHandoff() {
      const taken = handed;
      handed = undefined;
      return taken;
    },

    /** Loads, remembers and returns the answer. After a failure the older answer stays remembered. */
    async fresh<Answer>(key: string, load: () => Promise<Answer>): Promise<Answer> {
      const answer = await load();
      keep(key, answer);
      return answer;
    },

    /** Turns a path of the platform into a full address. */
    absolute(url: string): string {
      if (!url || /^(https?|data|blob):/i.test(url)) return url;
      return `${base || host.webBase}${url.startsWith('/') ? '' : '/'}${url}`;
    },

    /** The path of an address on the platform; empty for any other address. */
    ownPath(url: string): string {
      if (/^\/(?!\/)/.test(url)) return url;
      if (!URL.canParse(url)) return '';
      const { origin, pathname, search } = new URL(url);
      return [base, host.webBase].some((site) => URL.canParse(site) && new URL(site).origin === origin)
        ? pathname + search
        : '';
    },
    /** An address with which the page can show a picture or a clip, even one that only the signed-in owner may see. */
    shown(url: string): string {
      const path = this.ownPath(url);
      return path.startsWith('/api/') ? host.media(path) : this.absolute(url);
    },
    /** Opens a page of the platform, or any web address, in the owner's browser. */
    openOutside: openAddress,
    /** Asks the owner where to save the files, and tells how that went. Returns false when nothing was saved. */
    async saveMade(files: MadeFile[]): Promise<boolean> {
      const answer = await qv2.create.saveFiles(
        files.map(({ address, name }) => ({ name, address: this.absolute(address) })),
      );
      if (!answer) return false;
      const { saved, failed } = answer;
      const kind = failed ? 'error' : 'ok';
      host.toast(
        t(!saved ? 'ck_save_failed' : failed ? 'ck_saved_some' : 'ck_saved', { saved, failed }),
        kind,
      );
      return saved > 0;
    },

    ...makingCalls(host),
    ...makingDialogs(host),
  };
}
