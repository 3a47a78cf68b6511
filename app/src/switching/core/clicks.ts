// Clicks controls of the captured page. Code in that page has numbered them before, so that they can be found again.
import { pause } from './crawl-record.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { Readout } from './readout.ts';
import { STAMP, type Seal } from './seal.ts';

/** How long a row may take to show its controls after the pointer has moved over it. */
const REVEALED_MS = 200;

export type Clicks = ReturnType<typeof makeClicks>;

export function makeClicks(calls: PageCalls, seal: Seal, { withHudHidden }: Readout) {
  const { exec } = calls;

  type Point = { x: number; y: number };

  /** Converts a point in a frame to a point in the window. */
  async function inWindow(point: Point | null, frameId?: number) {
    // the frame's place is read only now, because showing the control may have scrolled the page around the frame
    const place = point && frameId ? await exec(page.swFramePlace, [], frameId) : { x: 0, y: 0 };
    return point && place && { x: Math.round(point.x + place.x), y: Math.round(point.y + place.y) };
  }

  const move = (point: Point) => seal.command('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point });

  /** If the control is hidden, moves the pointer to where it should be. Returns whether the control is visible then. */
  async function reveal(swid: number | string, attribute: string, frameId?: number): Promise<boolean> {
    const placeAround = () => exec(page.swPlaceAround, [attribute, swid], frameId);
    const around = await placeAround();
    if (!around) return true;
    if (around.x < 0) return false;
    const point = await inWindow(around, frameId);
    if (!point) return false;
    await withHudHidden(() => move(point));
    await pause(REVEALED_MS);
    return !(await placeAround());
  }

  /** Clicks with a real mouse event. Allowed only while `seal.ts` refuses requests that write. */
  async function press(point: { x: number; y: number }) {
    calls.possibleChanges++;
    const send = (type: string, more = {}) =>
      seal.command('Input.dispatchMouseEvent', { type, ...point, ...more });
    await move(point);
    await send('mousePressed', { button: 'left', clickCount: 1 });
    await send('mouseReleased', { button: 'left', clickCount: 1 });
  }

  const clicks = {
    /** Whether the last control wasn't clicked because it is outside the window. */
    wasOutside: false,
    /** Clicks a control. Returns whether the click reached it. */
    async click(
      swid: number | string,
      { attribute = STAMP, frameId = undefined as number | undefined } = {},
    ) {
      clicks.wasOutside = false;
      if (seal.isAttached()) {
        clicks.wasOutside = !(await reveal(swid, attribute, frameId).catch(() => true));
        if (clicks.wasOutside) return false;
        const centre = await exec(page.swElementCenter, [attribute, swid], frameId).catch(() => null);
        const point = await inWindow(centre, frameId).catch(() => null);
        const isPressed =
          point &&
          (await withHudHidden(() => press(point)).then(
            () => true,
            () => false,
          ));
        if (isPressed) return true;
      }
      const answer = await exec(page.swClick, [attribute, swid], frameId).catch(() => null);
      return answer?.ok ?? false;
    },
  };
  return clicks;
}
