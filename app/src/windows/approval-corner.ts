// The small window for approval cards in the screen's top right corner. The window appears when its page has drawn the
// card and reported its height, and doesn't take the keyboard focus.
import { showWaitingCard, type CardCorner } from '../local-actions/approval-sheet.ts';
import { ownPageAddress } from '../shared/own-origin.ts';
import { shell, type Bounds, type Point, type ShellWindow } from '../shell/index.ts';
import { askInDialog } from './approval-dialog.ts';
import { mainWindow } from './main-window.ts';
import { keepToOwnPages } from './own-pages.ts';

const WIDTH = 440;
const MARGIN = 16;
const heights = { first: 240, least: 140, most: 560 };
/** An approval card counts as failed if the page hasn't drawn it after this time. */
const drawWithinMs = 20_000;

let sheet: ShellWindow | undefined;
let height = heights.first;
/** The request to show a card, until the window's page has drawn the card. */
let showing: { focus: boolean; done: Promise<void>; end(failure?: Error): void } | undefined;

export const approvalCorner: CardCorner = {
  show({ focus }) {
    sheet ??= createSheet();
    showing ??= beginShowing();
    showing.focus ||= focus;
    return showing.done;
  },
  hide() {
    showing?.end();
    sheet?.hide();
  },
  send: (state) => sheet?.page.send('approval:update', state),
  isSender: (page) => page === sheet?.page,
  askInDialog,
};

/** Shows the window with the height that its page, once drawn, needs for the card. False without a window. */
export async function resizeCorner(wanted: unknown): Promise<boolean> {
  height = Math.min(heights.most, Math.max(heights.least, Math.round(Number(wanted)) || heights.first));
  const area = await ownersWorkArea();
  if (!sheet) return false;
  sheet.setBounds(area ? cornerOf(area) : { width: WIDTH, height });
  if (showing) sheet.show({ focus: showing.focus });
  showing?.end();
  return true;
}

function createSheet(): ShellWindow {
  const window = shell.openWindow({
    title: 'Zevovozo',
    width: WIDTH,
    height: heights.first,
    kind: 'panel',
    page: 'approval-sheet',
  });
  keepToOwnPages(window.page);
  window.on('closed', () => {
    if (sheet !== window) return;
    sheet = undefined;
    showing?.end();
  });
  window.page.on('failed', ({ reason }) => giveUp(reason));
  window.page.on('gone', giveUp);
  window.page.load(ownPageAddress('approval-sheet'));
  return window;
}

function beginShowing(): NonNullable<typeof showing> {
  const timer = setTimeout(() => giveUp('it drew no card'), drawWithinMs).unref();
  let end: (failure?: Error) => void = () => {};
  const done = new Promise<void>((resolve, reject) => {
    end = (failure) => {
      clearTimeout(timer);
      showing = undefined;
      if (failure) reject(failure);
      else resolve();
    };
  });
  return { focus: false, done, end };
}

/** Closes the window after its page has failed. If an approval card was visible, a new window shows it again. */
function giveUp(reason: string) {
  const lost = sheet;
  sheet = undefined;
  lost?.destroy();
  if (showing) showing.end(new Error(`The sheet's page was lost: ${reason}`));
  else showWaitingCard();
}

function cornerOf(area: Bounds): Bounds {
  return {
    x: area.x + area.width - WIDTH - MARGIN,
    y: area.y + MARGIN,
    width: WIDTH,
    height: Math.min(height, area.height - 2 * MARGIN),
  };
}

/** The work area of the display with the focused main window, or else with the mouse pointer. */
async function ownersWorkArea(): Promise<Bounds | undefined> {
  const { screens } = shell.desktop;
  const main = mainWindow();
  const point = main?.isFocused() ? centreOf(main.bounds()) : await screens.cursor().catch(() => null);
  const rank = point
    ? ({ bounds }: { bounds: Bounds }) => distance(point, bounds)
    : ({ primary }: { primary: boolean }) => (primary ? 0 : 1);
  return screens.displays().toSorted((one, other) => rank(one) - rank(other))[0]?.workArea;
}

const centreOf = ({ x, y, width, height }: Bounds): Point => ({ x: x + width / 2, y: y + height / 2 });

function distance(point: Point, { x, y, width, height }: Bounds): number {
  const outside = (at: number, start: number, size: number) =>
    Math.max(start - at, 0, at - (start + size - 1));
  return Math.hypot(outside(point.x, x, width), outside(point.y, y, height));
}
