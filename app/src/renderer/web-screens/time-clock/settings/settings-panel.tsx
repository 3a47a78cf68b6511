import { useEffect, useMemo, useState, type ReactNode } from 'react';
import { Field, HeaderActions, NumberInput, Switch, TextInput, useOneAction } from '../../kit/index.ts';
import { useI18n, useRead, useScreen } from '../../runtime/index.ts';
import { timeClockErrorText } from '../errors.ts';
import { formatNumber } from '../format.ts';
import { Shown } from '../parts.tsx';
import type { TimeClockSettings } from '../records.ts';
import { timeClock } from '../routes.ts';
import { useTimeClock } from '../time-clock.ts';
import { t } from '../words.ts';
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
    <Shown read={settings} rows={6}>
      {(saved) => <SettingsEditor saved={saved} />}
    </Shown>
  );
}

function SettingsEditor({ saved }: { saved: TimeClockSettings }) {
  const { lang, LANGUAGES } = useI18n();
  const { toast } = useScreen();
  const { settings, overview } = useTimeClock();
  const { busy, error, setError, run } = useOneAction(timeClockErrorText);
  const ruleSets = useRead('rulesets', timeClock.ruleSets);
  const [form, setForm] = useState(() => settingsToForm(saved, lang));
  /** What the form was built from, as text. */
  const [builtFrom, setBuiltFrom] = useState(() => JSON.stringify(form));
  const isChanged = !saved.exists || JSON.stringify(form) !== builtFrom;

  // a fresh record replaces the form only where nothing was edited
  useEffect(() => {
    const fresh = settingsToForm(saved, lang);
    const text = JSON.stringify(fresh);
    if (text === builtFrom || JSON.stringify(form) !== builtFrom) return;
    setForm(fresh);
    setBuiltFrom(text);
  }, [saved]);

  useEffect(() => {
    const known = ruleSets.data;
    if (known) setForm((before) => withFirstRules(before, saved, known));
  }, [ruleSets.data]);

  const set = (change: Partial<SettingsForm>) => setForm((before) => ({ ...before, ...change }));
  const text = (key: 'business_name' | 'late_grace_minutes' | 'after_minutes' | 'max_shift_hours') => ({
    value: form[key],
    onChange: (value: string) => set({ [key]: value }),
  });
  const choice = (key: 'timezone' | 'language' | 'rounding_minutes') => ({
    value: form[key],
    onChange: ({ target }: { target: HTMLSelectElement }) => set({ [key]: target.value }),
  });

  function save() {
    const body = settingsBody(form);
    if (!body) return setError(t('errInvalid'));
    return run(async () => {
      await timeClock.saveSettings(body);
      toast(t('settingsSaved'), 'ok');
      setBuiltFrom(JSON.stringify(form)); // edits that came meanwhile stay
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
      {error && (
        <p className="failure" role="alert">
          {error}
        </p>
      )}
      <div className="tc-settings">
        <Group title={t('business')}>
          <Field label={t('businessName')}>
            <TextInput {...text('business_name')} maxLength={120} />
          </Field>
          <div className="web-grid">
            <Field label={t('timeZone')}>
              <select {...choice('timezone')}>
                {zones.map((zone) => (
                  <option key={zone} value={zone}>
                    {zone.replaceAll('_', ' ')}
                  </option>
                ))}
              </select>
            </Field>
            <Field label={t('language')}>
              <select {...choice('language')}>
                {LANGUAGES.map(({ code, label }) => (
                  <option key={code} value={code}>
                    {label}
                  </option>
                ))}
              </select>
            </Field>
          </div>
        </Group>
        <Group title={t('workRules')}>
          <RulesEditor
            ruleset={form.ruleset}
            rules={form.rules}
            known={ruleSets.data ?? []}
            startsOpen={saved.hasOverrides}
            onChange={set}
          />
        </Group>
        <Group title={t('roundingLate')}>
          <div className="web-grid">
            <Field label={t('rounding')}>
              <select {...choice('rounding_minutes')}>
                {roundings.map((minutes) => (
                  <option key={minutes} value={minutes}>
                    {minutes ? t('minutesN', { n: formatNumber(minutes, lang) }) : t('exact')}
                  </option>
                ))}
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

const Group = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="tc-group">
    <h2>{title}</h2>
    {children}
  </section>
);
