// Who lives where. A page can use whatever lies in its partition, so this table decides what a foreign site can reach.
// The app's own pages have a partition of their own, which nothing here ever joins.
import { controlPartition } from '../shared/own-origin.ts';
import { shell } from '../shell/index.ts';
import { samePlatform } from './platform-address.ts';

export const partitions = {
  /** The team canvas. Holds this launch's secret for the canvas's origin, and no session. */
  team: 'persist:team',
  /** Viewer windows, and platform pages in the preview and in pictures. Holds the session cookie. */
  platform: 'persist:platform',
  /** Every other site in the preview and in pictures. Holds nothing of ours. */
  outside: 'persist:outside',
  /** Call windows. Holds nothing of ours, and only in memory. */
  avatarCall: 'avatar-live',
  /** The browser that agents drive. Holds nothing of ours, and only in memory. */
  control: controlPartition,
} as const;

/** The two sides of the border that a linked page may stand on. */
export type Side = 'platform' | 'outside';

export const sideOf = (address: string, base: string): Side =>
  samePlatform(address, base) ? 'platform' : 'outside';

/** The next person must find neither the last one's session nor their sign-ins to other sites. */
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
