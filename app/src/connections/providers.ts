/** Special names of providers. All other names are the platform's own connectors. */

/** A Gmail inbox that the platform reaches through an outside integration service. */
export const GMAIL = 'gmail_composio';
export const IMAP = 'imap';

const MANAGED_APP = 'composio:';

export const isMailbox = (provider: string) => provider === GMAIL || provider === IMAP;

export const managedApp = (slug: string) => MANAGED_APP + slug;

/** The app's short name in an id such as "composio:slack"; undefined for ids of another form. */
export const slugOf = (provider: string) =>
  provider.startsWith(MANAGED_APP) ? provider.slice(MANAGED_APP.length) : undefined;

/** The provider's name as in the list of accounts. Access requests may write "composio_" for "composio:". */
export const providerName = (given: string) =>
  given
    .trim()
    .toLowerCase()
    .replace(/^composio_/, MANAGED_APP);
