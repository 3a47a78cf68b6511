// A press on a control that a page function has numbered.
import { page, type PageCalls } from './page-calls.ts';
import type { Readout } from './readout.ts';
import { STAMP, type Seal } from './seal.ts';

export type Clicks = ReturnType<typeof makeClicks>;

export function makeClicks(calls: PageCalls, seal: Seal, { withHudHidden }: Readout) {
  const { exec } = calls;

  /** In the window, whatever frame it stands in. */
  async function pointOf(swid: number | string, attribute: string, frameId?: number) {
    const centre = await exec(page.swElementCenter, [attribute, swid], frameId);
    // only now: to bring the control into view may have scrolled the page around the frame too
    const place = centre && frameId ? await exec(page.swFramePlace, [], frameId) : { x: 0, y: 0 };
    return centre && place && { x: Math.round(centre.x + place.x), y: Math.round(centre.y + place.y) };
  }

  /** As the owner's mouse would, which only the seal allows. */
  async function press(point: { x: number; y: number }) {
    calls.stirred++;
    const send = (type: string, more = {}) =>
      seal.command('Input.dispatchMouseEvent', { type, ...point, ...more });
    await send('mouseMoved');
    await send('mousePressed', { button: 'left', clickCount: 1 });
    await send('mouseReleased', { button: 'left', clickCount: 1 });
  }

  return {
    /** Answers whether it landed. */
    async click(
      swid: number | string,
      { attribute = STAMP, frameId = undefined as number | undefined } = {},
    ) {
      if (seal.isAttached()) {
        const point = await pointOf(swid, attribute, frameId).catch(() => null);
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
}
