// The views over one window's page: their places, their order, and the focus by F6.
import type { Page } from './pages.ts';
import type { Size } from './picture-size.ts';
import type { ShellView, ViewOptions, ViewPlace } from './types.ts';

export type View = Page & ShellView;

export function makeViewStack(ground: Page, openPage: (options: ViewOptions) => Page) {
  /** The layers of the visible views, the top one last. */
  const shown = new Map<Page, number>();
  let lastLayer = 1;
  const all = [ground];

  function add(options: ViewOptions): View {
    const page = openPage(options);
    all.push(page);
    const view = Object.assign(page, {
      place: null as ViewPlace | null,
      show(place: ViewPlace) {
        const layer = shown.get(page) ?? ++lastLayer;
        shown.set(page, layer);
        view.place = place;
        page.inHost('showView', place, layer);
      },
      hide: () => leaveSight('hideView'),
      drawUnseen: (size: Size) => leaveSight('drawViewUnseen', size),
      remove: () => leaveSight('removeView'),
    });

    function leaveSight(how: string, ...values: unknown[]) {
      shown.delete(page);
      view.place = null;
      page.inHost(how, ...values);
    }
    return view;
  }

  return {
    add,
    /** Resolves when no view is being created any more, even if one has failed. */
    whenCreated: () => Promise.allSettled(all.map(({ session }) => session)),
    focusOtherThan(page: Page | undefined) {
      const top = [...shown.keys()].at(-1);
      (page === ground && top ? top : ground).focus();
    },
  };
}
