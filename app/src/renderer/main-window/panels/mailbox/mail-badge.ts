// The unread mail of the whole business, on the side link.
import type { MailboxListing } from '../../../../shared/records/panel.ts';
import { qv2Here } from '../../ground/businesses/index.ts';
import { onPlace } from '../../ground/place/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';

let show: (count: number) => void;
let unread = 0;
/** An answer that was asked for before the last change is too old. */
let changes = 0;

export function startMailBadge(showCount: typeof show) {
  show = showCount;
  const askWhenIdle = () => requestIdleCallback(() => void refreshMailBadge(), { timeout: 2000 });
  whenSignedIn(askWhenIdle, { wait: true });
  onPlace('business', () => {
    paintMailBadge({});
    askWhenIdle();
  });
}

/** Only for the counts of all mailboxes. */
export function paintMailBadge(counts: MailboxListing['counts']) {
  changes++;
  show((unread = Math.max(0, Number(counts?.unread) || 0)));
}

export const lowerMailBadge = () => paintMailBadge({ unread: unread - 1 });

/** A failure leaves the badge as it was. */
export async function refreshMailBadge() {
  const asked = ++changes;
  const listing = await qv2Here()
    .listMailbox('', { folder: 'unread' })
    .catch(() => null);
  if (listing && asked === changes) paintMailBadge(listing.counts);
}
