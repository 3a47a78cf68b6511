// Checks what a campaign may contain, what it would cost, and what must be confirmed before it starts.
import { callCost } from '../phone/store.ts';
import { asText, Refusal } from '../server/routes.ts';
import { readPhone } from './phone-numbers.ts';
import { acceptedSources, isLeft, isMarketing, type Campaign, type Config } from './records.ts';
import { LINES } from './dialler.ts';

export const refuse = (status: number, code: string, message = '', message_he = '', field = '') =>
  new Refusal(status, { code, ...(message && { message, message_he }), ...(field && { field }) });

export function checkConfig(value: unknown, lines: string[], asksForCallback: boolean): Config {
  const config = Object(value) as Config;
  const wrong = (field: string, message: string, message_he: string) =>
    refuse(422, 'invalid_config', message, message_he, field);
  if (!config.name?.trim()) throw wrong('name', 'Enter a name.', 'יש להזין שם.');
  if (!config.agent?.goal?.trim()) throw wrong('agent.goal', 'Enter a goal.', 'יש להזין יעד.');
  const callers = config.caller_numbers ?? [];
  if (!callers.length)
    throw wrong('caller_numbers', 'Choose at least one number.', 'יש לבחור מספר אחד לפחות.');
  if (callers.some((one) => !lines.includes(one)))
    throw wrong(
      'caller_numbers',
      'One of them is no longer an active number of yours.',
      'אחד המספרים כבר אינו מספר פעיל שלך.',
    );
  const callback = readPhone(asText(config.agent.callback_number));
  if (asksForCallback && ('reason' in callback || callers.includes(callback.phone)))
    throw wrong(
      'agent.callback_number',
      'Enter your business’s own number with its country code. It can’t be one of the caller numbers.',
      'יש להזין את המספר של העסק עם קידומת המדינה. הוא לא יכול להיות אחד המספרים שמהם מתקשרים.',
    );
  if (config.windows.some(({ start, end }) => !(start < end)))
    throw wrong(
      'windows',
      'Each window must end after it starts.',
      'כל חלון זמן חייב להסתיים אחרי שהוא מתחיל.',
    );
  return config;
}

const ANSWER_RATE = 0.46;
const MINUTES = 1.8;
const ENGINE_CENTS_A_MINUTE = 6;

export function estimateFor(config: Config, contacts: number) {
  const answered = Math.round(contacts * ANSWER_RATE);
  const [caller = '+12125550100'] = config.caller_numbers;
  const cents = callCost(caller, MINUTES * 60) + MINUTES * ENGINE_CENTS_A_MINUTE;
  const lines = Math.min(config.max_concurrent, LINES);
  const hours = Math.max(contacts / config.calls_per_second / 3600, (answered * MINUTES) / lines / 60);
  return {
    expected_cost_usd: (answered * cents) / 100,
    expected_answered: answered,
    cost_per_answered_usd: cents / 100,
    hours_to_finish: Math.max(0.1, Math.round(hours * 10) / 10),
    assumptions: {
      answer_rate: ANSWER_RATE,
      minutes_per_answered: MINUTES,
      engine_cost_source: config.agent.kind === 'flow' ? 'measured' : 'reference',
    },
  };
}

export const STATEMENT_VERSION = '2026-05';

const statements = {
  service: {
    he: 'כל מי שברשימה הוא לקוח של העסק או ביקש ממנו שירות, ומסר את המספר כדי שיתקשרו אליו. השיחות לא יציעו דבר למכירה.',
    en: 'Everyone on the list is a customer of this business or has asked it for a service, and gave their number to be called. These calls won’t offer anything for sale.',
  },
  marketing: {
    he: 'כל מי שברשימה הסכים בכתב, במהלך 12 החודשים האחרונים, לקבל מהעסק שיחות שיווקיות. מי שיבקש לא לקבל שיחות יוסר מיד.',
    en: 'Everyone on the list agreed in writing, within the last 12 months, to marketing calls from this business. Whoever asks not to be called is removed at once.',
  },
};

export const purposeOf = (config: Config) => (isMarketing(config) ? 'marketing' : 'service');

export function attestationOf(campaign: Campaign, applies: boolean) {
  const { attestation, listVersion, config } = campaign;
  const valid =
    attestation?.listVersion === listVersion && attestation.purpose === purposeOf(config) && listVersion > 0;
  return {
    applies,
    valid,
    reason: valid ? '' : 'attestation_required',
    version: STATEMENT_VERSION,
    text: statements[purposeOf(config)][config.language === 'he' ? 'he' : 'en'],
    attestation: attestation ?? null,
  };
}

/** Checks consent by the same rules as the app. */
export function checkConsent({ contacts, config }: Campaign) {
  if (!contacts.length) throw refuse(409, 'no_contacts_to_call');
  if (!isMarketing(config)) return;
  const left = contacts.filter(isLeft);
  if (left.some(({ consent_source }) => !acceptedSources.includes(consent_source)))
    throw refuse(409, 'marketing_consent_source_missing');
  if (left.some(({ phone }) => phone.startsWith('+972')))
    throw refuse(409, 'il_marketing_needs_keypress_opt_out');
}
