// What can be connected: services for which the platform has a connector of its own, and apps that it reaches through
// an outside integration service.
const signsIn = { lane: 'native', oauth: true, oauth_available: true, token_fallback: false };
const takesToken = { lane: 'native', oauth: false, oauth_available: false, token_fallback: true };

const own = (provider: string, label: string, category: string, description: string, how: object) => ({
  provider,
  label,
  category,
  description,
  ...how,
});

export const connectors = [
  own('calendar', 'Calendar', 'productivity', 'Read and add events.', signsIn),
  own('drive', 'Drive', 'files', 'Find, read and save files.', signsIn),
  own('shop', 'Online shop', 'sales', 'Orders, products and stock.', {
    ...signsIn,
    token_fallback: true,
    oauth_input: { field: 'shop', label: 'Your store’s URL', placeholder: 'my-shop.example' },
  }),
  own('invoices', 'Invoices', 'payments', 'Issue invoices and see what’s unpaid.', takesToken),
  own('mcp', 'MCP server', 'developer', 'Give agents the tools of any MCP server.', takesToken),
  own('notes', 'Notes', 'productivity', 'Read and write notes.', { ...signsIn, lane: 'composio' }),
  own('outlook', 'Outlook', 'mail', 'Read, sort and send email.', signsIn),
  own('slack', 'Slack', 'mail', 'Read channels and post messages.', { ...signsIn, token_fallback: true }),
  own('telegram', 'Telegram', 'mail', 'Send messages from your bot.', takesToken),
  own('google_drive', 'Google Drive', 'files', 'Find and read the files of chosen folders.', signsIn),
  own('facebook', 'Facebook', 'sales', 'Ads, pages and Instagram.', signsIn),
  own('make', 'Make', 'productivity', 'Run your Make scenarios.', {
    ...takesToken,
    token_hint: 'In Make, open your profile, then API, and create a token with the scenario scopes.',
  }),
  own('typeform', 'Typeform', 'sales', 'Read the answers to your forms.', { ...signsIn, lane: 'composio' }),
  own('google_sheets', 'Google Sheets', 'files', 'Read and update spreadsheets.', signsIn),
  own('dropbox', 'Dropbox', 'files', 'Find, read and share files.', signsIn),
  own('calendly', 'Calendly', 'productivity', 'See bookings and share open times.', signsIn),
  own('monday', 'monday.com', 'productivity', 'Create and update items on boards.', takesToken),
  own('hubspot', 'HubSpot', 'sales', 'Contacts, deals and notes.', signsIn),
  own('zendesk', 'Zendesk', 'sales', 'Read and answer support tickets.', {
    ...takesToken,
    token_hint: 'Create an API token in the admin center, under Apps and integrations.',
    connect_fields: {
      subdomain: { label: 'Subdomain', placeholder: 'my-business' },
      email: { label: 'Admin email', placeholder: 'you@business.example' },
    },
  }),
  own('stripe', 'Stripe', 'payments', 'Payments, refunds and payouts.', {
    ...takesToken,
    token_hint: 'Use a restricted key with only the permissions your agents need.',
  }),
  own('greeninvoice', 'חשבונית ירוקה', 'payments', 'הפקת חשבוניות וקבלות.', takesToken),
  own('paypal', 'PayPal', 'payments', 'Payments and disputes.', { ...signsIn, lane: 'off' }),
  own('github', 'GitHub', 'developer', 'Issues and pull requests.', { ...signsIn, token_fallback: true }),
];

export type ManagedApp = ReturnType<typeof managedApp>;

export const managedApp = (slug: string, name: string, category: string, description: string) => ({
  provider: 'composio',
  slug,
  name,
  category,
  description,
  connectable: true,
});

export const readyApps = () => [
  managedApp('notes', 'Notes', 'productivity', 'Read and write notes.'),
  managedApp('boards', 'Boards', 'productivity', 'Post plans and move cards.'),
  { ...managedApp('surveys', 'Surveys', 'sales', 'Ask customers how it went.'), connectable: false },
  managedApp('discord', 'Discord', 'mail', 'Post in your community’s channels.'),
  managedApp('microsoft_teams', 'Microsoft Teams', 'mail', 'Chats, channels and meetings.'),
  managedApp('notion', 'Notion', 'files', 'Search and edit pages.'),
  managedApp('onedrive', 'OneDrive', 'files', 'Find, read and save files.'),
  managedApp('box', 'Box', 'files', 'Find, read and share files.'),
  managedApp('zoom', 'Zoom', 'productivity', 'Schedule meetings and read their summaries.'),
  managedApp('asana', 'Asana', 'productivity', 'Create and follow tasks.'),
  managedApp('trello', 'Trello', 'productivity', 'Add and move cards.'),
  managedApp('todoist', 'Todoist', 'productivity', 'Keep your to-do list.'),
  managedApp('salesforce', 'Salesforce', 'sales', 'Leads, accounts and opportunities.'),
  managedApp('pipedrive', 'Pipedrive', 'sales', 'Move deals along your pipeline.'),
  managedApp('mailchimp', 'Mailchimp', 'sales', 'Audiences and newsletters.'),
  managedApp('shopify', 'Shopify', 'payments', 'Orders, products and customers.'),
  managedApp('square', 'Square', 'payments', 'Sales at the counter.'),
  managedApp('jira', 'Jira', 'developer', 'Create and update issues.'),
  managedApp('linear', 'Linear', 'developer', 'Create and update issues.'),
];

/** Less popular apps, which only a search finds. */
export const moreApps: ManagedApp[] =
  `Typeform Airtable Basecamp Bitly Brevo Canva Chargebee Clockify Coda Confluence ConvertKit Copper Crisp DocuSign
  Drift Dropbox_Sign Eventbrite Everhour Evernote Figma FreshBooks Front Gumroad Harvest Help_Scout Hootsuite Jotform
  Kajabi Lemlist Linktree Lokalise Loom Mailerlite Miro Mixpanel Mural Netsuite Omnisend Pinterest PostHog Productboard
  QuickBooks Reddit Ringover Segment SendGrid SimplyBook Smartsheet Snowflake Sproutly SurveyMonkey Tally Teamwork
  Thinkific Toggl Twilio Webflow Wrike Xero YouTube Zapier`
    .split(/\s+/)
    .map((word) => word.replace('_', ' '))
    .map((name) =>
      managedApp(
        name.toLowerCase().replace(' ', '_'),
        name,
        'other',
        `Work with ${name} from a conversation.`,
      ),
    );
