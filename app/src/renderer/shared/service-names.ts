// The common names of outside services. The platform uses ids such as "composio:googlecalendar".

const SERVICE_NAMES = new Map(
  Object.entries({
    google_calendar: 'Google Calendar',
    googlecalendar: 'Google Calendar',
    gmail: 'Gmail',
    gmail_composio: 'Gmail',
    google_drive: 'Google Drive',
    googledrive: 'Google Drive',
    google_sheets: 'Google Sheets',
    googlesheets: 'Google Sheets',
    google_docs: 'Google Docs',
    googledocs: 'Google Docs',
    outlook: 'Outlook',
    microsoft_outlook: 'Outlook',
    hubspot: 'HubSpot',
    slack: 'Slack',
    notion: 'Notion',
    whatsapp: 'WhatsApp',
    salesforce: 'Salesforce',
    shopify: 'Shopify',
    stripe: 'Stripe',
    zoom: 'Zoom',
    calendly: 'Calendly',
    monday: 'monday.com',
    trello: 'Trello',
    asana: 'Asana',
    dropbox: 'Dropbox',
    onedrive: 'OneDrive',
    github: 'GitHub',
    linkedin: 'LinkedIn',
    instagram: 'Instagram',
    facebook: 'Facebook',
    imap: 'IMAP',
  }),
);

const managedApp = /^composio[:_]/i;

export function serviceKey(target?: string): string {
  return (target ?? '')
    .trim()
    .toLowerCase()
    .replace(managedApp, '')
    .replace(/[\s-]+/g, '_');
}

export function serviceName(target?: string, label?: string): string {
  const key = serviceKey(target);
  const known = SERVICE_NAMES.get(key);
  if (known) return known;
  const plain = (label ?? '').replace(managedApp, '').trim();
  if (plain && plain.toLowerCase() !== target?.toLowerCase() && !/[:_]/.test(plain)) return plain;
  const words = key.split('_').filter(Boolean);
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ') || (target ?? '');
}
