import { useEffect, useMemo, type ReactNode } from 'react';
import { saveOver } from '../../../controls/save-over.ts';
import {
  EarlierChangesNote,
  Failure,
  Field,
  HeaderActions,
  NumberInput,
  Options,
  Switch,
  TextInput,
  useOneAction,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { timeClockErrorText } from '../errors.ts';
import { formatNumber } from '../format.ts';
import { TimeClockLoaded } from '../parts.tsx';
import type { TimeClockSettings } from '../records.ts';
import { timeClock } from '../routes.ts';
import { useTimeClock } from '../time-clock.ts';
import { t, type TimeClockWord } from '../words.ts';
import { PlacesGroup } from './places-group.tsx';
import { RulesEditor } from './rules-editor.tsx';
import {
  ROUNDING_CHOICES,
  settingsBody,
  settingsToForm,
  timeZoneChoices,
  withFirstRules,
  type SettingsForm,
} from './settings-form.ts';
import { WhatsAppReminderRow } from './whatsapp-row.tsx';

export function SettingsPanel() {
  const { settings } = useTimeClock();
  return (
    <TimeClockLoaded read={settings} rows={6}>
      {(saved) => <SettingsEditor saved={saved} />}
    </TimeClockLoaded>
  );
}

function SettingsEditor({ saved }: { saved: TimeClockSettings }) {
  const { lang, LANGUAGES } = useI18n();
  const { toast, copyOf } = useScreen();
  const { settings, overview } = useTimeClock();
  const { busy, error, setError, run } = useOneAction(timeClockErrorText);
  const ruleSets = useRead('rulesets', timeClock.ruleSets);
  const formOf = (stored: TimeClockSettings) =>
    withFirstRules(settingsToForm(stored, lang), stored, ruleSets.data ?? []);
  const copy = useWorkingCopy(copyOf('settings', 'all'), () => formOf(saved));
  const { value: form, set, mergeRecord } = copy;
  const isChanged = !saved.exists || copy.isBegun();
  // updates the fields that the owner hasn't edited
  useEffect(() => void mergeRecord(formOf(saved)), [saved, ruleSets.data, mergeRecord]);

  const text = (key: 'business_name' | 'late_grace_minutes' | 'after_minutes' | 'max_shift_hours') => ({
    value: form[key],
    onChange: (value: string) => set({ [key]: value }),
  });
  const choice = (key: 'timezone' | 'language' | 'rounding_minutes') => ({
    value: form[key],
    onChange: ({ target }: { target: HTMLSelectElement }) => set({ [key]: target.value }),
  });

  function save() {
    if (!settingsBody(form)) return setError(t('errInvalid'));
    return run(async () => {
      const outcome = await saveOver(copy, {
        read: async () => formOf(await timeClock.settings()),
        write: (next) => timeClock.saveSettings(settingsBody(next) ?? {}),
        nameOf: (field) => t(NAMES[field as keyof SettingsForm]),
        sayValue: (_, value) => (typeof value === 'boolean' ? (value ? '✓' : '—') : saidOf(value)),
      });
      if (!outcome) return;
      toast(t('settingsSaved'), 'ok');
      await settings.reload({ quiet: true });
      void overview.reload({ quiet: true });
    });
  }

  const zones = useMemo(
    () => timeZoneChoices(form.timezone, saved.timezone),
    [form.timezone, saved.timezone],
  );
  const roundings = [...new Set([...ROUNDING_CHOICES, Number(form.rounding_minutes)])].sort(
    (one, other) => one - other,
  );

  return (
    <>
      <HeaderActions>
        <button type="button" className="primary" disabled={busy || !isChanged} onClick={save}>
          {t('save')}
        </button>
      </HeaderActions>
      <Failure>{error}</Failure>
      <EarlierChangesNote copy={copy} />
      <div className="tc-settings" key={copy.resetCount}>
        <Group title={t('business')}>
          <Field label={t('businessName')}>
            <TextInput {...text('business_name')} maxLength={120} />
          </Field>
          <div className="web-grid">
            <Field label={t('timeZone')}>
              <select {...choice('timezone')}>
                <Options of={zones.map((zone) => [zone, zone.replaceAll('_', ' ')])} />
              </select>
            </Field>
            <Field label={t('language')}>
              <select {...choice('language')}>
                <Options of={LANGUAGES.map(({ code, label }) => [code, label])} />
              </select>
            </Field>
          </div>
        </Group>
        <Group title={t('workRules')}>
          {ruleSets.error !== undefined && <TimeClockLoaded read={ruleSets}>{() => null}</TimeClockLoaded>}
          <RulesEditor
            ruleset={form.ruleset}
            rules={form.rules}
            known={ruleSets.data}
            startsOpen={saved.hasOverrides}
            onChange={set}
          />
        </Group>
        <Group title={t('roundingLate')}>
          <div className="web-grid">
            <Field label={t('rounding')}>
              <select {...choice('rounding_minutes')}>
                <Options
                  of={roundings.map((minutes) => [
                    minutes,
                    minutes ? t('minutesN', { n: formatNumber(minutes, lang) }) : t('exact'),
                  ])}
                />
              </select>
            </Field>
            <Field label={t('lateAfter')}>
              <NumberInput whole {...text('late_grace_minutes')} />
            </Field>
          </div>
        </Group>
        <Group title={t('places')}>
          <PlacesGroup />
          <fieldset className="tc-policy">
            <legend>{t('locationPolicy')}</legend>
            {(
              [
                ['off', 'locOff'],
                ['record', 'locRecord'],
                ['require_inside', 'locRequire'],
              ] as const
            ).map(([policy, word]) => (
              <label key={policy}>
                <input
                  type="radio"
                  name="location-policy"
                  checked={form.location_policy === policy}
                  onChange={() => set({ location_policy: policy })}
                />
                {t(word)}
              </label>
            ))}
          </fieldset>
        </Group>
        <Group title={t('reminders')}>
          <Switch label={t('remindOut')} checked={form.remind} onChange={(remind) => set({ remind })} />
          {form.remind && (
            <div className="web-grid">
              <Field label={t('remindAfter')}>
                <NumberInput whole {...text('after_minutes')} />
              </Field>
              <Field label={t('maxShift')}>
                <NumberInput whole {...text('max_shift_hours')} />
              </Field>
            </div>
          )}
          <Switch
            label={t('notifyMe')}
            checked={form.notify_owner}
            onChange={(notify_owner) => set({ notify_owner })}
          />
          <WhatsAppReminderRow />
        </Group>
      </div>
    </>
  );
}

const NAMES: Record<keyof SettingsForm, TimeClockWord> = {
  ...{ business_name: 'businessName', timezone: 'timeZone', language: 'language', ruleset: 'ruleSet' },
  ...{ rules: 'workRules', rounding_minutes: 'rounding', late_grace_minutes: 'lateAfter' },
  ...{ location_policy: 'locationPolicy', remind: 'remindOut', after_minutes: 'remindAfter' },
  ...{ max_shift_hours: 'maxShift', notify_owner: 'notifyMe' },
};

/** A setting's value as text. For the work rules, this is a line with the value of each rule. */
const saidOf = (value: unknown): string =>
  value && typeof value === 'object'
    ? Object.values(value).map(saidOf).filter(Boolean).join(' · ')
    : String(value);

const Group = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="tc-group">
    <h2>{title}</h2>
    {children}
  </section>
);
