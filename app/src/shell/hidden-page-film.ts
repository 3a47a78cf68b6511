// Prepares a hidden page whose pictures become the frames of a video, and takes them.
import type { Session } from './browser/pipe.ts';
import type { Size } from './picture-size.ts';
import type { HiddenPageOptions } from './types.ts';

/** Makes the window as large as the page: drawing a large page in a small window takes up to three times as long. */
export const filmWindow = ({ width, height }: Size) => ({ newWindow: true, width, height });

export async function prepareFilm(session: Session, film: NonNullable<HiddenPageOptions['film']>) {
  await Promise.all([
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: stay, runImmediately: true }),
    session
      .send('Animation.enable')
      .then(() => session.send('Animation.setPlaybackRate', { playbackRate: 0 })),
    film === 'transparent' &&
      session.send('Emulation.setDefaultBackgroundColorOverride', { color: { r: 0, g: 0, b: 0, a: 0 } }),
  ]);
}

/** Keeps the page from navigating, also to addresses without a network request, such as "data:". */
const stay = `if (top === self) globalThis.navigation?.addEventListener('navigate', (event) => {
  if (event.cancelable && !event.hashChange && document.readyState === 'complete') event.preventDefault();
});`;

export async function filmPicture(session: Session): Promise<Buffer> {
  const { data } = await session.send('Page.captureScreenshot', {
    format: 'png',
    optimizeForSpeed: true,
    fromSurface: true,
    captureBeyondViewport: false,
  });
  return Buffer.from(data, 'base64');
}
