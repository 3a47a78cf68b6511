// Tells the owner why the app couldn't start, if it has no window yet.
import { isDiskFull } from '../foundation/file-errors.ts';
import { freeBytes } from '../foundation/free-bytes.ts';
import { showSystemMessage } from '../foundation/system-message.ts';
import { openMainWords, tm } from '../settings/main-words.ts';
import { openSettings } from '../settings/settings-record.ts';

/** The disk counts as full if fewer bytes than this are free. */
const HARDLY_ANY = 1024 * 1024;

interface Place {
  profile: string;
  locale: string;
}

export async function tellStartFailure(cause: unknown, { profile, locale }: Place) {
  openSettings(profile);
  openMainWords(() => locale);
  const isFull = isDiskFull(cause) || freeBytes(profile) < HARDLY_ANY;
  const hasNoBrowser = cause === 'no-browser' || (cause as Error | undefined)?.name === 'UnfitBrowser';
  await showSystemMessage(
    'Zevovozo',
    tm(isFull ? 'start_disk_full' : hasNoBrowser ? 'start_no_browser' : 'start_failed'),
  );
}
