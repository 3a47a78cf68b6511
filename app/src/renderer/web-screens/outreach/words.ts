// Words that several sections of the audience screen share, by key: `tx('status.loading')`.
import { fillPlaceholders, useI18n, type Speech } from '../runtime/index.ts';

const texts = (say: Speech['say']) => ({
  'tabs.lists': say('Lists'),
  'tabs.contacts': say('Contacts'),
  'tabs.workflows': say('Workflows'),
  'tabs.campaigns': say('Campaigns'),
  'tabs.scheduled': say('Scheduled'),
  'tabs.conversations': say('Conversations'),
  'tabs.templates': say('Templates'),
  'tabs.analytics': say('Analytics'),
  'tabs.permissions': say('Consent'),
  'tabs.settings': say('Settings'),

  'status.loading': say('One moment…'),
  'error.loadFailed': say('Couldn’t load your audience.'),
  'error.actionFailed': say('That didn’t work. Try again.'),
  'error.selectList': say('Choose a list.'),
  'actions.add': say('Add'),
  'actions.import': say('Import'),

  'panel.newList': say('New list'),
  'panel.allLists': say('All lists'),
  'panel.addContact': say('Add contact'),
  'panel.import': say('Import contacts'),

  'directory.searchLists': say('Search lists'),
  'directory.allContacts': say('All contacts'),
  'directory.archive': say('Archive list'),
  'directory.archiveConfirm': say('Archive “{name}”?'),
  'directory.cancel': say('Cancel'),
  'directory.contactHint': say('Enter an email address or a phone number.'),
  'directory.email': say('Email'),
  'directory.noMatches': say('No results. Try another search.'),

  'placeholder.search': say('Search name, phone or email'),
  'empty.noLists': say('No lists yet. Create one to group your contacts.'),
  'empty.noContacts': say('No contacts in this list yet.'),
  'empty.firstContact': say('No contacts yet. Add your first one, or import a file.'),
  'empty.selectConversation': say('Choose a conversation.'),
  'empty.noMessages': say('No messages yet.'),

  'table.name': say('Name'),
  'table.email': say('Email'),
  'table.whatsapp': say('WhatsApp'),
  'table.status': say('Status'),
  'table.updated': say('Updated'),
  'table.sent': say('Sent'),
  'table.delivered': say('Delivered'),
  'table.lists': say('Lists'),
  'table.campaign': say('Campaign'),
  'table.list': say('Audience'),
  'table.total': say('Total'),
  'table.failed': say('Failed'),
  'metrics.contacts': say('Contacts'),
  'option.template': say('Template'),

  'field.list': say('List'),
  'field.description': say('Description'),
  'field.fullName': say('Full name'),
  'field.email': say('Email'),
  'field.whatsappPhone': say('WhatsApp number'),

  'conversations.whatsapp': say('WhatsApp'),
  'conversations.templateMessage': say('Template message'),
  'conversations.received': say('Received'),
  'conversations.sent': say('Sent'),
  'conversations.delivered': say('Delivered'),
  'conversations.read': say('Read'),
  'conversations.queued': say('Queued'),
  'conversations.unconfirmed': say('Not confirmed'),
  'conversations.failed': say('Failed'),
  'conversations.deliveredAt': say('Delivered at'),
  'conversations.readAt': say('Read at'),
  'conversations.messageId': say('Message ID'),
  'conversations.sender': say('Sender ID'),
  'conversations.openCampaign': say('Open campaign'),
  'option.unsubscribed': say('Unsubscribed'),
  'option.removedFromList': say('Unsubscribed'),
  'option.reply': say('Replied'),
  'option.outbound': say('Sent'),
  'option.campaign': say('Campaign'),
});

export type TextKey = keyof ReturnType<typeof texts>;
export type Translate = (key: TextKey, values?: object) => string;

/** The translating function for each language, kept because every message of a conversation needs it. */
const copies = new WeakMap<Speech['say'], Translate>();

export function useWords(): Translate {
  const { say } = useI18n();
  const known = copies.get(say);
  if (known) return known;
  const words = texts(say);
  const copy: Translate = (key, values = {}) => fillPlaceholders(words[key], values);
  copies.set(say, copy);
  return copy;
}

/** Tells how a list or a contact was added; undefined for ways that the app doesn't know. */
export function sourceWord(source: string, say: Speech['say']): string | undefined {
  const imported = say('Imported');
  const words: Record<string, string> = {
    csv_import: imported,
    manual_import: imported,
    file_import: imported,
    manual: say('Added by you'),
    agent: say('Added by an agent'),
    delivery_retry: say('Made from failed sends'),
    app: say('From an app'),
  };
  return words[source];
}
