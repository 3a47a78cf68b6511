import { useState } from 'react';
import { Field, IconButton, NumberInput, Options, weekdayName } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';
import type { RuleSetInfo } from '../records.ts';
import { t, type TimeClockWord } from '../words.ts';
import { BUILTIN_RULESETS, ruleSetLabel, weekOrder } from '../work-rules.ts';
import { MOST_TIERS, nextTier, rulesToForm, type RulesForm, type TierTexts } from './rules-form.ts';

interface RulesProps {
  ruleset: string;
  rules: RulesForm;
  /** The platform's rule sets. Until they are loaded, the owner can't choose one, since that fills in its rules. */
  known: RuleSetInfo[] | undefined;
  /** The details are open at first if the business has changed its rule set. */
  startsOpen: boolean;
  onChange(change: { ruleset?: string; rules?: RulesForm }): void;
}

export function RulesEditor({ ruleset, rules, known, startsOpen, onChange }: RulesProps) {
  const { lang } = useI18n();
  const [isOpen, setOpen] = useState(startsOpen);
  const ids = known?.length ? known.map(({ id }) => id) : BUILTIN_RULESETS;
  const paramsOf = (id: string) => known?.find((one) => one.id === id)?.params;
  const defaults = paramsOf(ruleset);
  const differs = defaults && JSON.stringify(rulesToForm(defaults)) !== JSON.stringify(rules);

  const set = (change: Partial<RulesForm>) => onChange({ rules: { ...rules, ...change } });
  function choose(id: string) {
    const params = paramsOf(id);
    onChange({ ruleset: id, ...(params && { rules: rulesToForm(params) }) });
  }
  const number = (
    key:
      | 'weekly_hours'
      | 'weekly_rate'
      | 'rest_day_rate'
      | 'night_daily_hours'
      | 'max_daily_hours'
      | 'max_weekly_overtime_hours',
    word: TimeClockWord,
  ) => (
    <Field label={t(word)}>
      <NumberInput
        value={rules[key]}
        placeholder={key.endsWith('rate') ? undefined : t('off')}
        onChange={(value) => set({ [key]: value })}
      />
    </Field>
  );
  const toggleRest = (day: number) =>
    set({
      rest_days: (rules.rest_days.includes(day)
        ? rules.rest_days.filter((one) => one !== day)
        : [...rules.rest_days, day]
      ).sort((one, other) => one - other),
    });

  return (
    <>
      <Field label={t('ruleSet')}>
        <select value={ruleset} disabled={!known} onChange={({ target }) => choose(target.value)}>
          <Options of={[...new Set([...ids, ruleset])].map((id) => [id, ruleSetLabel(id, known)])} />
        </select>
      </Field>
      <p className="panel-hint">{t('rulesNote')}</p>
      <details
        className="tc-adjust"
        open={isOpen}
        onToggle={({ currentTarget }) => setOpen(currentTarget.open)}
      >
        <summary>{t('adjustRules')}</summary>
        <Field label={t('weekStart')}>
          <select
            value={rules.week_start}
            onChange={({ target }) => set({ week_start: Number(target.value) })}
          >
            <Options of={weekOrder(0).map((day) => [day, weekdayName(day, lang)])} />
          </select>
        </Field>
        <fieldset className="tc-rest">
          <legend>{t('restDays')}</legend>
          <span className="segmented">
            {weekOrder(rules.week_start).map((day) => (
              <button
                key={day}
                type="button"
                aria-pressed={rules.rest_days.includes(day)}
                onClick={() => toggleRest(day)}
              >
                {weekdayName(day, lang, 'short')}
              </button>
            ))}
          </span>
        </fieldset>
        <TierEditor
          legend={t('dailyOvertime')}
          tiers={rules.daily_tiers}
          onChange={(daily_tiers) => set({ daily_tiers })}
        />
        <div className="web-grid">
          {number('weekly_hours', 'weeklyLimit')}
          {number('weekly_rate', 'weeklyRate')}
          {number('rest_day_rate', 'restDayRate')}
          {number('night_daily_hours', 'nightDay')}
        </div>
        <TierEditor
          legend={t('restDayOvertime')}
          tiers={rules.rest_day_tiers}
          onChange={(rest_day_tiers) => set({ rest_day_tiers })}
        />
        <div className="web-grid">
          {number('max_daily_hours', 'maxDaily')}
          {number('max_weekly_overtime_hours', 'maxWeeklyOvertime')}
        </div>
        {differs && (
          <button type="button" className="tc-add" onClick={() => choose(ruleset)}>
            {t('resetDefaults')}
          </button>
        )}
      </details>
    </>
  );
}

interface TierProps {
  legend: string;
  tiers: TierTexts[];
  /** Called with the whole new list. */
  onChange(tiers: TierTexts[]): void;
}

/** Edits the rates of pay for overtime, each with the number of hours from which it is paid. */
function TierEditor({ legend, tiers, onChange }: TierProps) {
  const edit = (at: number, part: 0 | 1, text: string) =>
    onChange(
      tiers.map((tier, index) => {
        if (index !== at) return tier;
        return part ? [tier[0], text] : [text, tier[1]];
      }),
    );
  return (
    <fieldset className="tc-tiers">
      <legend>{legend}</legend>
      {tiers.length > 0 && (
        <p className="tc-tier tc-tier-names" aria-hidden="true">
          <span>{t('afterHours')}</span>
          <span>{t('ratePct')}</span>
        </p>
      )}
      {tiers.map(([hours, percent], at) => (
        // tiers have no id, so their position is the key
        <p key={at} className="tc-tier">
          <NumberInput aria-label={t('afterHours')} value={hours} onChange={(text) => edit(at, 0, text)} />
          <NumberInput aria-label={t('ratePct')} value={percent} onChange={(text) => edit(at, 1, text)} />
          <IconButton
            icon="close"
            label={t('removeTier')}
            onClick={() => onChange(tiers.filter((_, index) => index !== at))}
          />
        </p>
      ))}
      {tiers.length < MOST_TIERS && (
        <button type="button" className="tc-add" onClick={() => onChange([...tiers, nextTier(tiers)])}>
          {t('addTier')}
        </button>
      )}
    </fieldset>
  );
}
