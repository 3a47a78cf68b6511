// Where other pages lie over the main window's own page, as the window reports it.
import type { PageRect } from '../../app/src/shared/page-rect.ts';
import type { AppUnderTest } from './app.ts';
import { askHost } from './ask-host.ts';

type App = Pick<AppUnderTest, 'process' | 'page'>;

/** The rectangles of the visible pages, in the window's pixels. */
export const placedPages = (app: App) =>
  askHost<PageRect[]>(
    app.process,
    `[...document.querySelectorAll('[data-lies=shown]')].map((view) => view.getBoundingClientRect().toJSON())`,
  );

/** Whether just one page is visible, and covers exactly this element of the main window's page. */
export async function liesOn(app: App, selector: string): Promise<boolean> {
  const [placed, ...others] = await placedPages(app);
  const { rect, textSize } = await app.page.locator(selector).evaluate((element) => ({
    rect: element.getBoundingClientRect().toJSON() as PageRect,
    textSize: devicePixelRatio,
  }));
  if (!placed || others.length) return false;
  return (['x', 'y', 'width', 'height'] as const).every(
    (side) => Math.abs(placed[side] - rect[side] * textSize) <= 1,
  );
}

export const resizeWindow = (app: App, width: number, height: number) =>
  askHost(app.process, `resizeTo(${width}, ${height})`);
