import { localTimeZone } from '../../../../shared/zoned-time.ts';
import { readNumber } from '../../kit/index.ts';
import type { RuleSetInfo, TimeClockSettings } from '../records.ts';
import { formToRules, rulesToForm, type RulesForm } from './rules-form.ts';

export interface SettingsForm {
  business_name: string;
  timezone: string;
  language: string;
  ruleset: string;
  rules: RulesForm;
  rounding_minutes: string;
  late_grace_minutes: string;
  location_policy: string;
  remind: boolean;
  after_minutes: string;
  max_shift_hours: string;
  notify_owner: boolean;
}

export const ROUNDING_CHOICES = [0, 1, 5, 6, 10, 15, 30];

/** The settings as the form shows them; at first with this computer's time zone and the screen's language. */
export const settingsToForm = (settings: TimeClockSettings, language: string): SettingsForm => ({
  business_name: settings.business_name,
  timezone: settings.exists ? settings.timezone || 'UTC' : localTimeZone(),
  language: settings.exists ? settings.language || 'en' : language,
  ruleset: settings.ruleset || 'generic',
  rules: rulesToForm(settings.rules),
  rounding_minutes: String(settings.rounding_minutes),
  late_grace_minutes: String(settings.late_grace_minutes),
  location_policy: settings.location_policy || 'record',
  remind: settings.reminders.enabled,
  after_minutes: String(settings.reminders.after_minutes),
  max_shift_hours: String(settings.reminders.max_shift_hours),
  notify_owner: settings.reminders.notify_owner,
});

/**
 * A business without saved settings starts with the hours and rates of its rule set, such as the one for Israel.
 * Without them, overtime would be unpaid.
 */
export function withFirstRules(
  form: SettingsForm,
  saved: TimeClockSettings,
  known: RuleSetInfo[],
): SettingsForm {
  const defaults = known.find(({ id }) => id === form.ruleset)?.params;
  const isUntouched = JSON.stringify(form.rules) === JSON.stringify(rulesToForm(saved.rules));
  return saved.exists || !defaults || !isUntouched ? form : { ...form, rules: rulesToForm(defaults) };
}

/** The request's body; undefined if a number isn't valid. An empty number counts as 0. */
export function settingsBody(form: SettingsForm): object | undefined {
  const rules = formToRules(form.rules);
  const whole = (text: string) => (text.trim() ? readNumber(text) : 0);
  const [rounding_minutes, late_grace_minutes, after_minutes, max_shift_hours] = [
    form.rounding_minutes,
    form.late_grace_minutes,
    form.after_minutes,
    form.max_shift_hours,
  ].map(whole);
  const numbers = [rounding_minutes, late_grace_minutes, after_minutes, max_shift_hours];
  if (!rules || !numbers.every(Number.isInteger)) return undefined;
  return {
    business_name: form.business_name.trim(),
    timezone: form.timezone,
    language: form.language,
    ruleset: form.ruleset,
    rules,
    rounding_minutes,
    late_grace_minutes,
    location_policy: form.location_policy,
    reminders: {
      forgot_out: { enabled: form.remind, after_minutes, max_shift_hours },
      notify_owner: form.notify_owner,
    },
  };
}

/** All time zones that the system knows, and those in `named`. */
export const timeZoneChoices = (...named: string[]) =>
  [
    ...new Set([...Intl.supportedValuesOf('timeZone'), ...named.filter(Boolean), localTimeZone(), 'UTC']),
  ].sort();
