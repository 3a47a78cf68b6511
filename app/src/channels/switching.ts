/** The panel “Rebuild an app”, which captures the screens of another web application. See `switching/`. */
import { openAuthed } from '../pages/viewer-windows.ts';
import { currentLang } from '../settings/main-words.ts';
import { captures } from '../windows/capture.ts';
import { answer } from './registry.ts';

const MOST_CHARACTERS = 2048;

export function registerSwitchingChannels() {
  answer('switching:status', async () => (await captures()).status());
  answer('switching:open', async (url: unknown) => {
    if (typeof url !== 'string' || url.length > MOST_CHARACTERS) throw new Error('invalid_source_url');
    return (await captures()).open(url);
  });
  answer('switching:start', async () => (await captures()).start());
  answer('switching:pause', async () => (await captures()).pause());
  answer('switching:stop', async () => (await captures()).stop());
  answer('switching:focus', async () => (await captures()).focus());
  answer('switching:review', async () => {
    const path = (await captures()).review();
    await openAuthed(`${path}&lang=${encodeURIComponent(currentLang())}`);
    return true as const;
  });
}
