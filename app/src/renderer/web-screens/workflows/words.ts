// The texts of the workflow builder by key: `tx('workflow.launch')`.
import { statusLabel } from '../kit/status.ts';
import { fillPlaceholders, useI18n, type Speech } from '../runtime/index.ts';

const nodeNames = (say: Speech['say']) => ({
  start: say('Starting step'),
  social_message: say('Social message'),
  social_follow: say('Follow check'),
  contact_detail: say('Ask for a contact detail'),
  wait_until: say('Wait until date'),
  business_hours: say('Business hours'),
  score: say('Lead score'),
  membership: say('List membership'),
  goal: say('Conversion goal'),
  capture: say('Capture reply field'),
  entry_guard: say('Re-entry cooldown'),
  notify: say('Notify owner or team'),
  agent_handoff: say('Hand off to agent'),
  whatsapp_template: say('WhatsApp template'),
  whatsapp_message: say('WhatsApp message'),
  email: say('Email'),
  sms: say('SMS'),
  wait_reply: say('Wait for reply'),
  wait_event: say('Wait for delivery'),
  condition: say('Condition'),
  delay: say('Delay'),
  tag: say('Tag'),
  set_field: say('Set a field'),
  split: say('Split'),
  subflow: say('Run another workflow'),
  end: say('End'),
});

/** What each kind of step does, shown where the owner chooses one. */
const nodeDeeds = (say: Speech['say']) => ({
  social_message: say('A message on Instagram or Facebook'),
  social_follow: say('Does the person follow you on Instagram?'),
  contact_detail: say('Reads an email address or a phone number from the reply'),
  wait_until: say('Continues on a date you choose'),
  business_hours: say('Holds until you’re open'),
  score: say('Adds points to the contact'),
  membership: say('Adds the contact to a list, or removes them'),
  goal: say('Counts a contact who did what you hoped for'),
  capture: say('Saves part of the reply on the contact'),
  entry_guard: say('Keeps a contact from starting again too soon'),
  notify: say('Sends you or your team a message'),
  agent_handoff: say('An agent answers from here on'),
  whatsapp_template: say('Sends a message that WhatsApp has approved'),
  whatsapp_message: say('Sends a message in your own words'),
  email: say('Sends an email'),
  sms: say('Sends a text message'),
  wait_reply: say('Until the contact replies'),
  wait_event: say('Until a message is delivered, read or clicked'),
  condition: say('Branches by the reply or the contact'),
  delay: say('Waits for minutes, hours or days'),
  tag: say('Adds a tag to the contact, or removes it'),
  set_field: say('Saves a value on the contact'),
  split: say('Divides contacts by share, such as 50/50'),
  subflow: say('Runs another workflow, then continues here'),
  end: say('The workflow ends here'),
});

const words = (say: Speech['say']) => ({
  'workflow.listTitle': say('Workflows'),
  'workflow.blank': say('Blank workflow'),
  'workflow.defaultName': say('New workflow'),
  'workflow.promptPlaceholder': say('Describe who it’s for and what should happen'),
  'workflow.createDraft': say('Create draft'),
  'studio.createWithAgent': say('Create with an agent'),

  'workflow.status.waiting': say('Waiting'),
  'workflow.status.stopped': say('Stopped'),

  'workflow.validate': say('Check workflow'),
  'workflow.validationBlocked': say('Fix the errors before you approve this workflow.'),
  'workflow.errors': say('Errors'),
  'workflow.warnings': say('Warnings'),
  'workflow.error': say('Error'),
  'workflow.warning': say('Warning'),
  'workflow.noIssues': say('No problems found.'),
  'workflow.validation.emptyGraph': say('This workflow has no steps.'),
  'workflow.validation.nodeMissingId': say('A node is missing an id.'),
  'workflow.validation.duplicateNode': say('Two steps have the same ID: {id}'),
  'workflow.validation.templateMissing': say('{label}: choose a template'),
  'workflow.validation.edgeBroken': say('Broken connection {id}: missing source or target.'),
  'workflow.validation.orphanNode': say('{label}: nothing leads to this step'),
  'workflow.validation.deadEnd': say('{label}: nothing follows this step'),
  'workflow.validation.neverTaken': say('{label}: the branch to “{next}” is never taken'),
  'workflow.validation.emptyMessage': say('{label}: the message is empty'),
  'workflow.validation.noDefaultBranch': say('{label}: add an “Otherwise” branch'),

  'workflow.launch': say('Launch'),
  'workflow.mustApprove': say('Approve the workflow before launching it.'),
  'field.list': say('List'),
  'option.selectList': say('Choose a list'),
  'field.transport': say('Way of sending'),
  'option.singleSend': say('One by one'),
  'option.metaBatch': say('In batches'),
  'field.batchSize': say('Batch size'),

  'workflow.runs': say('Runs'),
  'workflow.completed': say('Completed'),
  'workflow.failed': say('Failed'),
  'workflow.entered': say('Entered'),
  'workflow.dropoff': say('Dropped off'),
  'workflow.analyticsEmpty': say('No results yet. They appear once the workflow is launched.'),
  'workflow.selectRun': say('Contact'),
  'workflow.noTraceRuns': say('No runs yet.'),
  'workflow.statusLabel': say('Status'),
  'workflow.activeNode': say('Active node'),
  'workflow.nextWake': say('Continues'),
  'workflow.updatedAt': say('Updated'),

  'workflow.saveVersion': say('Save version'),
  'workflow.markPublished': say('Mark as published'),
  'workflow.publishedAt': say('Published {time}'),
  'workflow.notPublished': say('Not published yet'),
  'workflow.nodes': say('steps'),
  'workflow.restoreVersion': say('Restore this version'),
  'workflow.noVersions': say('No saved versions yet.'),

  'workflow.nodeType': say('Type'),
  'field.name': say('Name'),
  'field.templateName': say('Template name'),
  'field.language': say('Language'),
  'field.headerMediaUrl': say('Header media link'),
  'workflow.templateLibrary': say('Template'),
  'workflow.templateManual': say('Enter it yourself'),
  'workflow.templatesLoaded': say('Templates found: {count}'),
  'workflow.templateParams': say('Number of values'),
  'workflow.templateParamsJson': say('Values as JSON'),
  'workflow.messageBody': say('Message'),
  'workflow.mediaType': say('Media'),
  'workflow.media.image': say('Image'),
  'workflow.media.video': say('Video'),
  'workflow.media.document': say('Document'),
  'workflow.media.audio': say('Audio'),
  'workflow.messageType': say('Message type'),
  'workflow.messageText': say('Text'),
  'workflow.mediaUrl': say('Media link'),
  'workflow.buttonsJson': say('Buttons JSON'),
  'workflow.delayAmount': say('Wait'),
  'workflow.delayUnit': say('Unit'),
  'workflow.unit.minutes': say('minutes'),
  'workflow.unit.hours': say('hours'),
  'workflow.unit.days': say('days'),
  'workflow.tagName': say('Tag'),
  'workflow.deleteNode': say('Delete step'),
  'workflow.duplicateNode': say('Duplicate step'),
  'workflow.copyOf': say('{label} copy'),

  'workflow.edgeLabel': say('Label'),
  'workflow.edge.sent': say('Sent'),
  'workflow.edge.default': say('Otherwise'),
  'workflow.edge.button': say('Button'),
  'workflow.edge.any': say('Any of'),
  'workflow.edge.exact': say('Reply is'),
  'workflow.edge.regex': say('Pattern'),
  'workflow.edge.contains': say('Reply contains'),
  'workflow.edge.makeDefault': say('Make it the “Otherwise” branch'),
  'workflow.rulesAll': say('All conditions'),
  'workflow.rulesAny': say('Any condition'),
  'workflow.insertBetween': say('Insert a step'),
  'workflow.insertNode': say('Insert “{node}”'),
  'workflow.deleteEdge': say('Delete connection'),
  'workflow.done': say('Done'),

  'workflow.event.sent': say('Sent'),
  'workflow.event.delivered': say('Delivered'),
  'workflow.event.read': say('Read'),
  'workflow.event.failed': say('Send failed'),
  'workflow.event.click': say('Tracked link requested'),
  'workflow.event.open': say('Email open observed'),
  'workflow.event.timeout': say('Wait timed out'),
  'workflow.event.unknown': say('Send unconfirmed'),
  'workflow.event.following': say('Following'),
  'workflow.event.not_following': say('Not following'),
  'workflow.event.valid': say('Saved'),
  'workflow.event.invalid': say('Not found in the reply'),

  'workflow.summary.start': say('The workflow starts here'),
  'workflow.summary.templateMissing': say('No template chosen'),
  'workflow.summary.wait': say('Until the contact replies'),
  'workflow.summary.message': say('No message yet'),
  'workflow.summary.condition': say('Branches by the reply or the contact'),
  'workflow.summary.tag': say('No tag chosen'),
  'workflow.summary.end': say('The workflow ends here'),
  'workflow.nodeHealth.warning': say('Needs attention'),
  'workflow.nodeHealth.active': say('The contact is here'),
  'workflow.nodeHealth.live': say('Live'),
  'workflow.nodeHealth.ready': say('Ready'),

  'workflow.assistant.messageBody': say('Thanks for your reply! How can we help?'),
  'workflow.assistant.reminderNode': say('Reminder'),
  'workflow.assistant.reminderBody': say('Just a reminder. Are you still interested?'),

  'studio.canvasHint': say('Connect the dots to link steps. Right-click for more.'),
  'workflow.emptyCanvasTitle': say('This workflow has no steps'),
  'workflow.emptyCanvasText': say('Add the first one, or begin with a blank workflow.'),
  'workflow.emptyCanvasBlank': say('New blank workflow'),
  'workflow.openCommands': say('Add step'),
  'workflow.commandPlaceholder': say('Search steps'),
  'workflow.commandHint': say('Enter adds the first one. Esc closes.'),
  'workflow.commandNoResults': say('No steps found.'),
  'workflow.shortcutsTitle': say('Keyboard shortcuts'),
  'workflow.shortcut.commands': say('Add a step'),
  'workflow.shortcut.save': say('Save'),
  'workflow.shortcut.undo': say('Undo'),
  'workflow.shortcut.redo': say('Redo'),
  'workflow.shortcut.fit': say('Show everything'),
  'workflow.shortcut.layout': say('Arrange steps'),
  'workflow.shortcut.validate': say('Check workflow'),
  'workflow.shortcut.context': say('Open the menu'),
  'workflow.rightClick': say('Right click'),
  'workflow.shortcut.delete': say('Delete what’s selected'),
  'workflow.previewNode': say('Step'),
  'workflow.preview.empty': say('Add a step to see it here.'),

  'table.name': say('Name'),
  'table.status': say('Status'),
  'table.updated': say('Updated'),
  'directory.noMatches': say('No workflows yet. Start with a blank one, or describe what you need.'),
  'placeholder.search': say('Search workflows'),
});

type Named = `workflow.${'node' | 'type' | 'add' | 'about'}.${string}`;
type Looked = `workflow.${'status' | 'event' | 'unit' | 'media' | 'summary'}.${string}`;
type TextKey = keyof ReturnType<typeof words> | Named | Looked;
export type Translate = (key: TextKey, values?: object) => string;

export function makeTranslate(speech: Pick<Speech, 'say' | 't'>): Translate {
  const texts: Record<string, string> = words(speech.say);
  const names: Record<string, string> = nodeNames(speech.say);
  const deeds: Record<string, string> = nodeDeeds(speech.say);
  return (key, values = {}) => {
    const [, family, one = ''] = /^workflow\.(node|type|add|about|status)\.(.+)$/.exec(key) ?? [];
    if (family === 'about') return deeds[one] ?? '';
    const text = texts[key] ?? (family === 'status' ? statusLabel(one, speech) : names[one]);
    // kinds of steps that the app doesn't know are named by their key
    return fillPlaceholders(text ?? (one || key.split('.').at(-1)!).replaceAll('_', ' '), values);
  };
}

const known = new WeakMap<Speech['say'], Translate>();

export function useJourneyWords(): Translate {
  const speech = useI18n();
  const translate = known.get(speech.say) ?? makeTranslate(speech);
  known.set(speech.say, translate);
  return translate;
}
