// The browser partitions (separate cookies and storage) of pages that aren't the app's own. A page can use everything
// in its partition, so the partition decides what a foreign site can reach.
import { controlPartition } from '../shared/own-origin.ts';
import { shell } from '../shell/index.ts';
import { samePlatform } from './platform-address.ts';

export const partitions = {
  /** The team canvas. Contains this launch's cookie for the app's own pages, but not the session. */
  team: 'persist:team',
  /** Viewer windows, and platform pages in the preview and in pictures. Contains the session cookie. */
  platform: 'persist:platform',
  /** All other sites in the preview and in pictures. */
  outside: 'persist:outside',
  /** The windows of calls. Their storage is only in memory. */
  avatarCall: 'avatar-live',
  /** The browser that agents control. Its storage is only in memory. */
  control: controlPartition,
} as const;

/** The partition in which a page is shown, by its address. */
export type Side = 'platform' | 'outside';

export const sideOf = (address: string, base: string): Side =>
  samePlatform(address, base) ? 'platform' : 'outside';

/** Removes the session and all sign-ins to other sites, at the sign-out. */
export async function clearPartitions() {
  await Promise.all(
    Object.values(partitions).map((name) =>
      shell
        .partition(name)
        .clear()
        .catch((failure: unknown) => console.error(`${name} was not cleared:`, failure)),
    ),
  );
}
