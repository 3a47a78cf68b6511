// A press on a control that a page function has numbered.
import { pause } from './crawl-record.ts';
import { page, type PageCalls } from './page-calls.ts';
import type { Readout } from './readout.ts';
import { STAMP, type Seal } from './seal.ts';

/** A row shows its controls within this. */
const REVEALED_MS = 200;

export type Clicks = ReturnType<typeof makeClicks>;

export function makeClicks(calls: PageCalls, seal: Seal, { withHudHidden }: Readout) {
  const { exec } = calls;

  type Point = { x: number; y: number };

  /** In the window, whatever frame it stands in. */
  async function inWindow(point: Point | null, frameId?: number) {
    // only now: to bring the control into view may have scrolled the page around the frame too
    const place = point && frameId ? await exec(page.swFramePlace, [], frameId) : { x: 0, y: 0 };
    return point && place && { x: Math.round(point.x + place.x), y: Math.round(point.y + place.y) };
  }

  const move = (point: Point) => seal.command('Input.dispatchMouseEvent', { type: 'mouseMoved', ...point });

  /** Answers whether the control stands in the window, or has come there under the pointer. */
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

  /** As the owner's mouse would, which only the seal allows. */
  async function press(point: { x: number; y: number }) {
    calls.stirred++;
    const send = (type: string, more = {}) =>
      seal.command('Input.dispatchMouseEvent', { type, ...point, ...more });
    await move(point);
    await send('mousePressed', { button: 'left', clickCount: 1 });
    await send('mouseReleased', { button: 'left', clickCount: 1 });
  }

  const clicks = {
    /** The last one wasn't pressed because it lies outside the window. */
    wasOutside: false,
    /** Answers whether it landed. */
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
