// Turns a failure into one sentence that can stand alone.
import { asRecord, asText, unansweredText } from '../../screens/host/index.ts';
import type { Speech } from '../runtime/index.ts';

type Say = Speech['say'];

export function errorCode(error: unknown): string {
  const { detail, message } = Object(error) as { detail?: unknown; message?: unknown };
  return asText(asRecord(detail).code) || asText(detail) || asText(message);
}

/** The sentence for each code. For other codes, `phoneErrorText` goes by the HTTP status, or says something general. */
const sentences = (say: Say): Record<string, string> => ({
  network: say('No connection. Check your internet and try again.'),
  http_401: say('You’re signed out. Sign in and try again.'),
  http_403: say('Your account can’t do this.'),
  http_404: say('This no longer exists. Refresh to see what changed.'),
  http_429: say('Too many requests. Wait a moment, then try again.'),
  business_unavailable: say('Couldn’t reach your businesses. Try again.'),
  unreadable_flow: say('This flow can’t be shown here. Update the app, then try again.'),
  invalid_local_time: say('That time doesn’t exist on that day. Choose another one.'),

  // --- the agent and its flow ---
  voice_agents_disabled: say('Voice agents aren’t available for this account.'),
  not_found: say('This no longer exists. Refresh to see what changed.'),
  version_conflict: say(
    'This was changed somewhere else, so nothing was saved. Your edits are still here. Copy what you need, then refresh to see the latest version.',
  ),
  invalid_flow: say('This flow isn’t complete. Check it, then try again.'),
  agent_paused: say('This agent is paused. Turn it on and save, then try again.'),
  not_published: say('This agent has no published revision yet. Publish it first.'),
  name_required: say('Enter a name.'),
  template_archived: say('This template is archived. Restore it first.'),
  builtin_template: say('Ready-made templates can’t be changed. Save a copy instead.'),
  conversation_over: say('This conversation is over. Start a new one.'),
  not_a_simulation: say('Only a simulation can be continued here.'),
  message_overtaken: say('Your previous message did go through. Read the reply, then send this one.'),
  nothing_to_change: say('The assistant found nothing to change. Describe what should be different.'),

  // --- leads and follow-up ---
  criteria_required: say('Add a criterion under “Settings & knowledge” before assessing leads.'),
  contact_identity_conflict: say('The phone number and the email belong to two different contacts.'),
  invalid_period: say('Choose a period of up to a year, with the start before the end.'),
  invalid_time: say('That time can’t be used. Choose another one.'),

  secret_lost: say(
    'The connection is saved, but its new signing secret never arrived. Save once more to create another one.',
  ),

  // --- phone calls ---
  phone_disabled: say('Phone calls are turned off for this account.'),
  no_verified_phone: say('Verify your phone number first.'),
  number_unavailable: say('This phone number isn’t available.'),
  number_taken: say('Somebody else just took this number. Choose another one.'),
  line_taken: say('This line already goes to another agent.'),
  no_line: say('Choose a phone line first.'),
  no_balance: say('Your call balance is too low. Add balance, then try again.'),

  // --- calling campaigns ---
  invalid_status: say('This campaign’s status has changed. Refresh to see where it stands.'),

  // --- connections and capabilities ---
  invalid_address: say('This address can’t be used. It must begin with https://.'),
  invalid_fields: say('Some of the chosen details no longer exist. Choose them again.'),
  invalid_limits: say('Check the limits, then try again.'),
  capabilities_incomplete: say('These capabilities aren’t complete yet. Check them, then try again.'),
});

/** The sentence for an error code; empty if there is none. */
export function phoneCodeText(code: string, say: Say): string {
  const known = sentences(say);
  return Object.hasOwn(known, code) ? known[code]! : '';
}

/** A sentence for any failure, also if the request never reached the platform. */
export function phoneErrorText(error: unknown, say: Say): string {
  const { status } = Object(error) as { status?: number };
  return (
    unansweredText(error)?.text ||
    phoneCodeText(errorCode(error), say) ||
    phoneCodeText(`http_${status}`, say) ||
    say('Something went wrong. Try again.')
  );
}
