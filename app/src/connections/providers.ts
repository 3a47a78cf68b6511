/** What a provider's name says about who runs it. Every other name is one of the platform's own connectors. */

/** An inbox that is connected through the integration service. */
export const GMAIL = 'gmail_composio';
export const IMAP = 'imap';

const MANAGED_APP = 'composio:';

export const isMailbox = (provider: string) => provider === GMAIL || provider === IMAP;

export const managedApp = (slug: string) => MANAGED_APP + slug;

/** Nothing when the provider is no managed app. */
export const slugOf = (provider: string) =>
  provider.startsWith(MANAGED_APP) ? provider.slice(MANAGED_APP.length) : undefined;

/** The name under which the platform lists the accounts. An access request may write a managed app with "_". */
export const providerName = (given: string) =>
  given
    .trim()
    .toLowerCase()
    .replace(/^composio_/, MANAGED_APP);
