// The displays, from the browser, which also places the windows. Mouse position and pictures come from the system.
import type { Connection } from './browser/pipe.ts';
import type { SystemScreens } from './desktop/services.ts';
import type { HelperPage } from './helper-page.ts';
import type { ScreenDisplay, Screens } from './types.ts';

export interface OpenScreens extends Screens {
  /** Reads the displays, at the start and when they have changed. */
  readDisplays(): Promise<void>;
}

/** `system` is null if the browser is headless. Then no displays are listed: the browser would report a fake one. */
export function openScreens(
  { browser }: Connection,
  system: SystemScreens | null,
  { fitPicture }: HelperPage,
): OpenScreens {
  let displays: ScreenDisplay[] = [];

  async function readDisplays() {
    if (!system) return;
    try {
      const { screenInfos } = await browser.send('Emulation.getScreenInfos');
      displays = screenInfos.map((one) => ({
        id: one.id,
        primary: one.isPrimary,
        bounds: { x: one.left, y: one.top, width: one.width, height: one.height },
        workArea: { x: one.availLeft, y: one.availTop, width: one.availWidth, height: one.availHeight },
        scale: one.devicePixelRatio,
      }));
    } catch (failure) {
      console.error('The displays were not read:', failure);
    }
  }

  return {
    readDisplays,
    displays: () => displays,
    async cursor() {
      const place = await system?.cursor();
      // only X11 tells the mouse position, and X11 has one scale for all displays
      const scale = displays[0]?.scale ?? 1;
      return place ? { x: Math.round(place.x / scale), y: Math.round(place.y / scale) } : null;
    },
    async pictures(form) {
      await readDisplays();
      if (!system || !displays.length) return [];
      const shots = await system.shoot(displays).catch((failure: unknown) => {
        console.error('The screen was not pictured:', failure);
        return [];
      });
      return Promise.all(
        shots.map(async ({ displayId, bytes, part }) => ({
          displayId,
          ...(await fitPicture(bytes, form, part)),
        })),
      );
    },
  };
}
