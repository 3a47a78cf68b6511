// Finds where things are on the screen. The test driver only looks; clicks and keys are real input.
import type { Locator, Page } from 'playwright-core';
import { ownOrigin } from '../../app/src/shared/own-origin.ts';
import type { Bounds, Point } from '../../app/src/shell/types.ts';
import { stackedWindows } from '../../tests/support/real-input.ts';
import type { Stage } from './stage.ts';

export interface Place extends Point {
  width: number;
  height: number;
  /** Describes the thing by its element and its name. */
  what: string;
  text: string;
  /** Whether the thing is scrolled out of sight or lies under another part of its page. */
  isCovered: boolean;
}

export const anyControl =
  'css=button, a[href], input, select, textarea, summary, [contenteditable], [tabindex="0"], [role^=menuitem], [role=option], [role=tab]';

/** The centres of all matches. Those that aren't covered come first, and among them those in the top window. */
export async function findPlaces(stage: Stage, thing: string): Promise<Place[]> {
  const [, wanted = thing, nth] = /^(.+)@(\d+)$/.exec(thing) ?? [];
  const pages = await pagesInSight(stage);
  for (const locate of waysToFind(wanted)) {
    const found = await Promise.all(pages.map((shown) => placesIn(shown, locate(shown.page))));
    const places = found.flat().sort((one, other) => Number(one.isCovered) - Number(other.isCovered));
    if (places.length) return nth ? places.slice(Number(nth) - 1, Number(nth)) : places;
  }
  return [];
}

/** Tries exact texts before parts of texts. "#steps" may be a selector or a text. */
function waysToFind(thing: string): ((page: Page) => Locator)[] {
  const byWords = (exact: boolean) => (page: Page) =>
    page
      .getByText(thing, { exact })
      .or(page.getByLabel(thing, { exact }))
      .or(page.getByTitle(thing, { exact }))
      .or(page.getByPlaceholder(thing, { exact }));
  const bySelector = /^([#.][a-z]|\[|css=)/i.test(thing) ? [(page: Page) => page.locator(thing)] : [];
  return [...bySelector, byWords(true), byWords(false)];
}

interface ShownPage {
  page: Page;
  corner: Point;
  zoom: number;
}

const placedViews = `[...document.querySelectorAll('[data-lies=shown]')].map((view) => view.getBoundingClientRect().toJSON())`;

async function pagesInSight(stage: Stage): Promise<ShownPage[]> {
  const { context, process: child } = stage.app();
  if (!child.connected) throw new Error('The app has ended; `restart` brings it back.');
  const [windows, views] = await Promise.all([
    stackedWindows(stage.display),
    stage.inHost(placedViews) as Promise<Bounds[]>,
  ]);
  const near = (one: number, other: number) => Math.abs(one - other) <= 2;

  async function locate(page: Page) {
    const size = await page.evaluate(() => {
      const zoom = devicePixelRatio;
      return { zoom, width: innerWidth * zoom, height: innerHeight * zoom, outerWidth, outerHeight };
    });
    const layer = windows.findLastIndex(
      ({ width, height }) => near(width, size.outerWidth) && near(height, size.outerHeight),
    );
    const window = windows[layer];
    if (!window) return [];
    const view = page.url().startsWith(ownOrigin)
      ? undefined
      : views.find(({ width, height }) => near(width, size.width) && near(height, size.height));
    const isFilling = size.width > window.width - 12 && size.height > window.height - 12;
    if (!view && (!isFilling || page.url() === 'about:blank')) return [];
    // the browser draws a border around a window that isn't maximised
    const filled = view ? ((await stage.inHost('innerWidth')) as number) : size.width;
    const border = (window.width - filled) / 2;
    const corner = { x: window.x + border + (view?.x ?? 0), y: window.y + border + (view?.y ?? 0) };
    return [{ page, corner, zoom: size.zoom, layer: layer + (view ? 0.5 : 0) }];
  }
  // leaves out a page that is just closing
  const located = await Promise.all(context.pages().map((page) => locate(page).catch(() => [])));
  return located.flat().sort((one, other) => other.layer - one.layer);
}

async function placesIn({ corner, zoom }: ShownPage, locator: Locator): Promise<Place[]> {
  const places = await locator.filter({ visible: true }).evaluateAll((elements) =>
    elements.map((element) => {
      const { x, y, width, height } = element.getBoundingClientRect();
      const middle = { x: x + width / 2, y: y + height / 2 };
      const top = (element.getRootNode() as Document).elementFromPoint(middle.x, middle.y);
      const text = (element as HTMLInputElement).value || (element as HTMLElement).innerText || '';
      const name = element.ariaLabel || text || element.getAttribute('placeholder') || '';
      const tag = element.localName + (element.id && `#${element.id}`);
      return {
        ...middle,
        width,
        height,
        text: String(text),
        what: `${tag} "${String(name).replace(/\s+/g, ' ').trim().slice(0, 70)}"`,
        isCovered: !top || !(element.contains(top) || top.contains(element)),
      };
    }),
  );
  return places.map((place) => ({
    ...place,
    x: Math.round(corner.x + place.x * zoom),
    y: Math.round(corner.y + place.y * zoom),
    width: Math.round(place.width * zoom),
    height: Math.round(place.height * zoom),
  }));
}
