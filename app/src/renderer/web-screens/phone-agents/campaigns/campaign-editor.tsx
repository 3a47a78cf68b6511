import { route } from '../../../../shared/platform-path.ts';
import { useId, useImperativeHandle, useRef, useState, type FormEvent, type Ref } from 'react';
import { languageOf } from '../../../../shared/languages.ts';
import { readAmount } from '../../../words/figures.ts';
import {
  Failure,
  formatCount,
  LockedFields,
  EarlierChangesNote,
  NumberInput,
  useOneAction,
  useUnsavedWork,
  useWorkingCopy,
} from '../../kit/index.ts';
import { useI18n, useWhileShown, useScreen } from '../../runtime/index.ts';
import { AgentSection } from './agent-section.tsx';
import { OpeningSection, OutcomesSection, PaceSection, TimingSection } from './call-sections.tsx';
import { defaultCampaignConfig, faultOf, type FormFault } from './campaign-form.ts';
import { campaignsApi } from './campaigns-api.ts';
import { workspaceErrorText } from './errors.ts';
import { Choice, CurrentFault, FormSection, Setting, TextSetting, type SectionProps } from './form-parts.tsx';
import { formatPercent, formatUsd } from './labels.ts';
import type { CostEstimate, VoiceCampaign, VoiceCampaignConfig, VoiceCampaignOptions } from './records.ts';

/** Whether another view may replace the form. Asks the owner about unsaved changes. */
export interface FormGuard {
  mayLeave(): Promise<boolean>;
}

interface Props {
  ref: Ref<FormGuard>;
  options: VoiceCampaignOptions;
  /** Missing for a new campaign. */
  initial?: VoiceCampaign;
  onSaved(campaign: VoiceCampaign, isViewGone: boolean): void;
  onCancel(): void;
  onGetNumber?(): void;
}

/** All settings of a campaign. Nothing is stored until it is saved. */
export function VoiceCampaignEditor({ ref, options, initial, onSaved, onCancel, onGetNumber }: Props) {
  const speech = useI18n();
  const { say, lang } = speech;
  const copy = useWorkingCopy(
    useScreen().copyOf('campaign', initial?.id, route`/api/voice-campaigns/${initial?.id}`),
    () => initial?.config ?? defaultCampaignConfig(speech, options),
  );
  const { value: config } = copy;
  // if somebody else has changed the same fields, an outdated version number makes the platform refuse to save
  const [version] = useState(() => (copy.clashes().length ? Number(initial?.version) - 1 : initial?.version));
  const [fault, setFault] = useState<FormFault>();
  const form = useRef<HTMLFormElement>(null);
  const { busy, error, run, isViewGone } = useOneAction(
    (failure) => workspaceErrorText(failure, speech),
    form,
  );

  const mayLeave = useUnsavedWork(
    copy.isBegun() ? config.name.trim() || say('New campaign') : '',
    undefined,
    busy,
    copy,
  );
  useImperativeHandle(ref, () => ({ mayLeave }), [mayLeave]);

  const set = (change: Partial<VoiceCampaignConfig>) => {
    copy.set(change);
    setFault(undefined);
  };
  const section: SectionProps = { config, set, options, say };

  function save(event: FormEvent) {
    event.preventDefault();
    if (busy) return;
    const found = faultOf(config, options.safety.applies, say);
    setFault(found);
    if (found) {
      const setting = form.current?.querySelector(`[data-setting="${found.path}"]`);
      setting?.querySelector<HTMLElement>('input, textarea, select')?.focus();
      return;
    }
    void run(async () => {
      const saved = await copy.send(() =>
        initial ? campaignsApi.save({ ...initial, version }, config) : campaignsApi.create(config),
      );
      copy.end();
      onSaved(saved, isViewGone());
    });
  }

  return (
    <form ref={form} className="vc-form" noValidate onSubmit={save}>
      <header className="vc-head">
        <h2>{initial ? say('Edit campaign') : say('New campaign')}</h2>
        <button
          type="button"
          disabled={busy}
          onClick={() => {
            copy.end();
            onCancel();
          }}
        >
          {say('Cancel')}
        </button>
        <button type="submit" className="primary" disabled={busy}>
          {busy ? say('Saving…') : say('Save')}
        </button>
      </header>
      <Failure>{error}</Failure>
      <EarlierChangesNote copy={copy} />
      <LockedFields while={busy} key={copy.resetCount}>
        <CurrentFault value={fault}>
          <BasicsSection {...section} />
          <AgentSection {...section} />
          <OutcomesSection {...section} />
          <OpeningSection {...section} />
          <TimingSection {...section} lang={lang} onGetNumber={onGetNumber} />
          <PaceSection {...section} />
        </CurrentFault>
      </LockedFields>
      <EstimateSection config={config} />
    </form>
  );
}

/** The languages in which a campaign can call people. The list doesn't depend on the languages of the app. */
const CALL_LANGUAGES = ['he', 'en', 'ar', 'ru', 'fr', 'es'];

function BasicsSection({ config, set, options: { safety }, say }: SectionProps) {
  const radios = useId();
  const isMarketing = config.purpose === 'marketing';
  return (
    <FormSection title={say('Basics')}>
      <div className="web-grid">
        <TextSetting
          autoFocus
          path="name"
          label={say('Campaign name')}
          limit={120}
          value={config.name}
          onChange={(name) => set({ name })}
        />
        <Setting path="language" label={say('Call language')}>
          <select value={config.language} onChange={({ target }) => set({ language: target.value })}>
            {CALL_LANGUAGES.map((code) => (
              <option key={code} value={code} lang={code}>
                {languageOf(code)?.name}
              </option>
            ))}
          </select>
        </Setting>
      </div>
      <fieldset className="vc-group">
        <legend>{say('Call type')}</legend>
        <Choice
          name={radios}
          checked={!isMarketing}
          onChoose={() => set({ purpose: 'informational' })}
          label={say('Service and information')}
          line={say('Reminders, confirmations, surveys, follow-ups')}
        />
        <Choice
          name={radios}
          checked={isMarketing}
          onChoose={() => set({ purpose: 'marketing' })}
          label={say('Marketing and sales')}
          line={say(
            'Only contacts with recorded consent are called. Each call opens with an advertising notice and an opt-out offer.',
          )}
        />
      </fieldset>
      {safety.applies && isMarketing && !safety.marketing_to_israeli_numbers && (
        <p className="voice-warning" role="status">
          {say(
            'Marketing calls to Israeli numbers must offer removal by pressing a key, and these calls cannot yet. Israeli numbers can be called for service only.',
          )}
        </p>
      )}
    </FormSection>
  );
}

const ESTIMATE_WAITS_MS = 600;
const USUAL_LIST = '500';
const LONGEST_LIST = 1_000_000;

function EstimateSection({ config }: { config: VoiceCampaignConfig }) {
  const { say, lang } = useI18n();
  const [size, setSize] = useState(USUAL_LIST);
  const [estimate, setEstimate] = useState<CostEstimate>();
  const contacts = Math.max(1, Math.round(readAmount(size) || 1));
  /** Takes the number of contacts to estimate for. The field shows the limit if the owner types a larger number. */
  const takeSize = (text: string) =>
    setSize((readAmount(text) ?? 0) > LONGEST_LIST ? String(LONGEST_LIST) : text);

  useWhileShown(
    ({ later, newest }) => {
      const isWanted = newest()();
      const { caller_numbers: numbers, agent } = config;
      later(ESTIMATE_WAITS_MS, async () => {
        const isReady = numbers.length && agent.business_name && agent.goal;
        const answer = isReady
          ? await campaignsApi.estimate(config, contacts).catch(() => undefined)
          : undefined;
        if (isWanted()) setEstimate(answer);
      });
    },
    [config, contacts],
  );

  return (
    <FormSection title={say('Cost estimate')}>
      <label className="web-inline vc-size">
        {say('For a list of')}
        <NumberInput data-passing="" whole value={size} onChange={takeSize} />
        {say('contacts')}
      </label>
      {estimate ? (
        <>
          <dl className="vc-estimate">
            <div>
              <dt>{say('Expected cost')}</dt>
              <dd>{formatUsd(estimate.expected_cost_usd)}</dd>
            </div>
            <div>
              <dt>{say('Answered calls')}</dt>
              <dd>{formatCount(estimate.expected_answered, lang)}</dd>
            </div>
            <div>
              <dt>{say('Cost per answered call')}</dt>
              <dd>{formatUsd(estimate.cost_per_answered_usd)}</dd>
            </div>
            <div>
              <dt>{say('Time to finish')}</dt>
              <dd>{say('{0} calling hours', [formatCount(estimate.hours_to_finish, lang)])}</dd>
            </div>
          </dl>
          <p className="ns-faint">
            {estimate.isReferencePrice
              ? say('Assumes {0} answered and {1} minutes per call. Engine cost from a reference price.', [
                  formatPercent(estimate.answer_rate),
                  formatCount(estimate.minutes_per_answered, lang),
                ])
              : say(
                  'Assumes {0} answered and {1} minutes per call. Engine cost measured on this platform’s calls.',
                  [formatPercent(estimate.answer_rate), formatCount(estimate.minutes_per_answered, lang)],
                )}
          </p>
        </>
      ) : (
        <p className="ns-faint">{say('Fill business name, goal and a caller number to see an estimate.')}</p>
      )}
    </FormSection>
  );
}
