// Turns a React page into a screen of the window. A screen that the owner leaves sleeps: it keeps its place, its scroll
// position and what was typed, but its React effects end. The effects start again when the owner comes back.
import './web-screen.css';
import {
  Activity,
  useLayoutEffect,
  useSyncExternalStore,
  type ComponentType,
  type MouseEvent,
  type ReactNode,
} from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { Route, Router, Routes } from 'react-router';
import { drawsPath, openAddress, type Screen, type ScreenContext } from '../../screens/host/index.ts';
import { h } from '../../shared/h.ts';
import { holdsWorkIn } from '../../shared/unsaved-work.ts';
import { lookupLanguage } from '../../words/lookup.ts';
import { Guard } from '../kit/index.ts';
import { I18nProvider } from '../runtime/i18n.tsx';
import { useI18n, useWebScreenTheme } from '../runtime/index.ts';
import { ScreenStage, useStage } from '../runtime/screen.ts';
import { loadSpeech, speakHebrewOf, speechOf, type ReadHebrew } from '../runtime/speech.ts';
import { openRouteHistory, type RouteHistory } from './route-history.ts';

interface WebScreen {
  /** Draws the screen at all of its paths in the registry. Reads the current path with the hooks of `react-router`. */
  page: ComponentType;
  /** The Hebrew texts of the screen's folder: ``() => import('./words/he.json')``. */
  hebrew?: ReadHebrew;
  /** The screen's own word table, if it looks its texts up by key. */
  words?: { load(): Promise<void> };
}

/** The functions that end the sleeping screens: those that the owner has left and may come back to. */
const sleeping = new Set<() => void>();

export function endSleepingScreens() {
  for (const end of sleeping) end();
  sleeping.clear();
}

/** What the `index.ts` of a web screen exports: `export const { mount, words } = webScreen({ page, hebrew })`. */
export function webScreen({ page, hebrew, words }: WebScreen): Required<Screen> {
  let standing: Standing | undefined;
  if (hebrew) speakHebrewOf(hebrew);
  const end = () => {
    standing?.end();
    standing = undefined;
  };

  return {
    words: { load: async () => void (await Promise.all([loadSpeech(lookupLanguage()), words?.load()])) },
    mount(root, given) {
      const ctx = { ...given, copyOf: copyOfAccount(given) };
      const path = typeof ctx.argument === 'string' ? ctx.argument : '';
      sleeping.delete(end);
      if (!standing?.isFor(ctx)) end();
      standing ??= build(page, ctx, path);
      standing.wake(root, ctx, path);
      return {
        destroy() {
          standing?.sleep();
          sleeping.add(end);
        },
        placeOf: () => standing?.place() ?? '',
        refresh() {
          end();
          standing = build(page, ctx, '');
          standing.wake(root, ctx, '');
        },
      };
    },
  };
}

type Standing = ReturnType<typeof build>;

/** Unsaved changes are kept without a business, as web screens call the platform for the whole account. */
const copyOfAccount =
  ({ copyOf }: ScreenContext): ScreenContext['copyOf'] =>
  (...record) => {
    const place = copyOf(...record);
    return { ...place, at: place.at && { ...place.at, business: '' } };
  };

function build(Page: ComponentType, made: ScreenContext, first: string) {
  const { business } = made;
  const paths = made.paths ?? { home: '/', routes: ['/'] };
  const isOwn = (path: string) => drawsPath(paths, path);
  let ctx = made;
  /** Deferred, because opening another screen may end this one while React is still drawing it. */
  const leave = (path: string) => queueMicrotask(() => void ctx.window.openPath(path));
  const history = openRouteHistory(isOwn(first) ? first : paths.home, isOwn, leave);

  const box = h('.web-screen');
  const portal = document.body.appendChild(h('.web-screen.web-portal'));
  const root = createRoot(box);
  const scrolled = rememberScrolling();

  const draw = (mode: 'visible' | 'hidden') =>
    flushSync(() =>
      root.render(
        <Activity mode={mode}>
          <ScreenStage value={{ ctx, portal, box }}>
            <I18nProvider windows={speechOf(ctx.lang)}>
              <LanguageAndTheme />
              <LinkHandler follow={history.push}>
                <Place history={history}>
                  <Guard>
                    <Routes>
                      {paths.routes.map((path) => (
                        <Route key={path} path={path} element={<Page />} />
                      ))}
                    </Routes>
                  </Guard>
                </Place>
              </LinkHandler>
            </I18nProvider>
          </ScreenStage>
        </Activity>,
      ),
    );

  return {
    /** Whether the screen can be shown again: same business, and same language unless it has unsaved work. */
    isFor: (other: ScreenContext) =>
      other.business === business && (other.lang === ctx.lang || holdsWorkIn(box)),
    wake(pane: HTMLElement, now: ScreenContext, path: string) {
      ctx = now;
      pane.append(box);
      if (path && path !== createPlace(history)) history.push(path);
      draw('visible');
      scrolled.restore(pane);
    },
    sleep() {
      draw('hidden');
      box.remove();
    },
    end() {
      flushSync(() => root.unmount());
      box.remove();
      portal.remove();
    },
    place: () => createPlace(history),
  };
}

const createPlace = (history: RouteHistory) => {
  const { pathname, search } = history.location();
  return pathname + search;
};

/** Sets the language on the screen and its dialogs, and the theme where it differs from the window's. */
function LanguageAndTheme() {
  const { box, portal } = useStage();
  const { lang, dir } = useI18n();
  const { theme, isOwn } = useWebScreenTheme();
  useLayoutEffect(() => {
    for (const part of [box, portal]) {
      Object.assign(part, { lang, dir });
      if (isOwn) part.dataset.theme = theme;
      else delete part.dataset.theme;
    }
  });
  return null;
}

function Place({ history, children }: { history: RouteHistory; children: ReactNode }) {
  const location = useSyncExternalStore(history.onMove, history.location);
  return (
    <Router location={location} navigator={history}>
      {children}
    </Router>
  );
}

/**
 * Handles links that the router doesn't, also in dialogs. Else the window would open a web address beside the chat, and
 * ignore a path of the platform.
 */
function LinkHandler({ follow, children }: { follow(path: string): void; children: ReactNode }) {
  function open(event: MouseEvent) {
    const link = (event.target as Element).closest('a[href]');
    const address = link?.getAttribute('href') ?? '';
    if (!link || event.defaultPrevented || /^(#|mailto:|tel:)/i.test(address)) return;
    event.preventDefault();
    event.stopPropagation();
    if (/^https?:\/\//i.test(address)) void openAddress(address);
    else if (/^\/(?!\/)/.test(address)) follow(address);
  }
  return (
    <div className="web-links" onClick={open}>
      {children}
    </div>
  );
}

/**
 * Remembers scroll positions, which are lost when a screen leaves the page. 'pane' stands for the screen's pane,
 * which is a new element at each return.
 */
function rememberScrolling() {
  const positions = new Map<Element | 'pane', [left: number, top: number]>();
  return {
    restore(pane: HTMLElement) {
      for (const [part, [left, top]] of positions) (part === 'pane' ? pane : part).scrollTo(left, top);
      pane.addEventListener(
        'scroll',
        ({ target }) => {
          if (!(target instanceof Element)) return;
          positions.set(target === pane ? 'pane' : target, [target.scrollLeft, target.scrollTop]);
        },
        { capture: true, passive: true },
      );
    },
  };
}
