// The number of unread emails in the whole business, shown in the sidebar.
import { newest } from '../../../../shared/late-answers.ts';
import type { MailboxListing } from '../../../../shared/records/panel.ts';
import { qv2OfOpenBusiness } from '../../ground/businesses/index.ts';
import { onPlace } from '../../ground/place/index.ts';
import { whenSignedIn } from '../../ground/sign-in/index.ts';

let show: (count: number) => void;
let unread = 0;
const begin = newest();

export function startMailBadge(showCount: typeof show) {
  show = showCount;
  const askWhenIdle = () => requestIdleCallback(() => void refreshMailBadge(), { timeout: 2000 });
  whenSignedIn(askWhenIdle, { afterMainView: true });
  onPlace('business', () => {
    paintMailBadge({});
    askWhenIdle();
  });
}

/** Shows the number of unread emails. Pass only the counts of all mailboxes together. */
export function paintMailBadge(counts: MailboxListing['counts']) {
  begin(); // the answer to an earlier request no longer counts
  show((unread = Math.max(0, Number(counts?.unread) || 0)));
}

export const lowerMailBadge = () => paintMailBadge({ unread: unread - 1 });

/** Reads the number of unread emails. If reading fails, the number stays as it was. */
export async function refreshMailBadge() {
  const isWanted = begin();
  const listing = await qv2OfOpenBusiness()
    .listMailbox('', { folder: 'unread' })
    .catch(() => null);
  if (listing && isWanted()) paintMailBadge(listing.counts);
}
