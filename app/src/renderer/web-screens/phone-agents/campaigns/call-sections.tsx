// Sections of the campaign form: outcomes, the agent's first words, times and phone numbers of the calls, and pace.
import type { Ref } from 'react';
import { withOrWithout } from '../../../shared/with-or-without.ts';
import { Icon, IconButton, Ltr, Options, ParsedInput, TextInput, weekdayName } from '../../kit/index.ts';
import type { Speech } from '../../runtime/index.ts';
import { useItemFocus } from '../item-focus.ts';
import {
  MOST_OUTCOMES,
  MOST_VARIANTS,
  MOST_WINDOWS,
  readWeight,
  withDay,
  withNewOutcome,
  withNewVariant,
} from './campaign-form.ts';
import {
  Fault,
  FigureSetting,
  FormSection,
  Setting,
  TextSetting,
  Tick,
  type SectionProps,
} from './form-parts.tsx';
import type { OpeningVariant } from './records.ts';

interface AddProps {
  ref: Ref<HTMLButtonElement>;
  label: string;
  disabled: boolean;
  onClick(): void;
}

const AddButton = ({ ref, label, disabled, onClick }: AddProps) => (
  <button ref={ref} type="button" className="vc-add" disabled={disabled} onClick={onClick}>
    <Icon name="plus" size={14} />
    {label}
  </button>
);

export function OutcomesSection({ config: { outcomes }, set, say }: SectionProps) {
  const { list, add, adding, removing } = useItemFocus<HTMLUListElement>(outcomes.length);
  return (
    <FormSection
      title={say('Outcomes the agent records')}
      hint={say(
        'At the end of each call the agent picks one outcome. Outcomes marked as success are counted on the dashboard.',
      )}
    >
      <ul ref={list} className="vc-rows">
        {outcomes.map((outcome, at) => (
          <li key={outcome.id} data-setting={`outcomes.${at}`}>
            <div className="vc-row">
              <TextInput
                className="ns-grow"
                aria-label={say('Outcome name')}
                data-row-name=""
                maxLength={80}
                value={outcome.label}
                onChange={(label) => set({ outcomes: outcomes.with(at, { ...outcome, label }) })}
              />
              <Tick
                label={say('Success')}
                checked={outcome.success}
                onChange={(success) => set({ outcomes: outcomes.with(at, { ...outcome, success }) })}
              />
              <IconButton
                small
                icon="close"
                label={say('Remove')}
                disabled={outcomes.length === 1}
                onClick={removing(() => set({ outcomes: outcomes.toSpliced(at, 1) }))}
              />
            </div>
            <Fault path={`outcomes.${at}`} />
          </li>
        ))}
      </ul>
      <AddButton
        ref={add}
        label={say('Outcome')}
        disabled={outcomes.length >= MOST_OUTCOMES}
        onClick={adding(() => set({ outcomes: withNewOutcome(outcomes) }))}
      />
    </FormSection>
  );
}

export function OpeningSection({ config: { variants, agent }, set, options, say }: SectionProps) {
  const { list, add, adding, removing } = useItemFocus<HTMLDivElement>(variants.length, 'textarea');
  return (
    <FormSection
      title={say('A/B split of the opening')}
      hint={say(
        'Each contact gets a version by weight. Use {first_name} or any list column name. The advertising notice, the AI disclosure and the opt-out offer are added automatically when missing.',
      )}
    >
      <div ref={list} className="vc-variants">
        {variants.map((variant, at) => (
          <OpeningVariantRow
            key={variant.id}
            variant={variant}
            path={`variants.${at}`}
            voices={agent.speech ? [] : options.voices}
            say={say}
            onChange={(change) => set({ variants: variants.with(at, { ...variant, ...change }) })}
            onRemove={
              variants.length > 1 ? removing(() => set({ variants: variants.toSpliced(at, 1) })) : undefined
            }
          />
        ))}
      </div>
      <AddButton
        ref={add}
        label={say('Version to test')}
        disabled={variants.length >= MOST_VARIANTS}
        onClick={adding(() => set({ variants: withNewVariant(variants) }))}
      />
    </FormSection>
  );
}

interface VariantProps {
  variant: OpeningVariant;
  path: string;
  voices: string[];
  say: Speech['say'];
  onChange(change: Partial<OpeningVariant>): void;
  /** Missing if there is only one version, since that can't be removed. */
  onRemove?: () => void;
}

function OpeningVariantRow({ variant, path, voices, say, onChange, onRemove }: VariantProps) {
  const { name, weight, voice, opening, guidance } = variant;
  return (
    <fieldset className="vc-variant">
      <legend>
        {say('Version')} {name}
      </legend>
      {onRemove && <IconButton small icon="close" label={say('Remove version')} onClick={onRemove} />}
      <div className="web-grid">
        <Setting path={path} label={say('Weight')}>
          <ParsedInput
            dir="ltr"
            className="web-ltr"
            inputMode="numeric"
            value={weight}
            parse={readWeight}
            format={String}
            onChange={(next) => onChange({ weight: next })}
          />
        </Setting>
        {voices.length > 0 && (
          <Setting path={`${path}.voice`} label={say('Voice')}>
            <select value={voice} onChange={({ target }) => onChange({ voice: target.value })}>
              <option value="">{say('Default')}</option>
              <Options of={voices.map((one) => [one, one])} />
            </select>
          </Setting>
        )}
      </div>
      <TextSetting
        path={`${path}.opening`}
        label={say('Opening line (empty = automatic)')}
        limit={600}
        rows={2}
        value={opening}
        onChange={(next) => onChange({ opening: next })}
      />
      <TextSetting
        path={`${path}.guidance`}
        label={say('Extra guidance for this version')}
        limit={3000}
        value={guidance}
        onChange={(next) => onChange({ guidance: next })}
      />
    </fieldset>
  );
}

const ZONES = [
  'Asia/Jerusalem',
  'Europe/London',
  'Europe/Paris',
  'America/New_York',
  'America/Chicago',
  'America/Los_Angeles',
];
/** The days of a week from Sunday to Saturday. 0 is Monday. */
const WEEK = [6, 0, 1, 2, 3, 4, 5];

interface TimingProps extends SectionProps {
  lang: string;
  onGetNumber?(): void;
}

export function TimingSection({ config, set, options, say, lang, onGetNumber }: TimingProps) {
  const { numbers, safety } = options;
  const { caller_numbers: chosen, agent, timezone } = config;
  // a chosen phone number that the business no longer has stays listed, so that it can be unticked
  const offered = [...new Set([...numbers, ...chosen])];
  return (
    <FormSection title={say('When and from which number')}>
      <fieldset className="vc-group" data-setting="caller_numbers">
        <legend>{say('Caller numbers')}</legend>
        {offered.map((number) => (
          <Tick
            key={number}
            label={<Ltr text={number} />}
            checked={chosen.includes(number)}
            onChange={(isTicked) =>
              set({
                caller_numbers: withOrWithout(chosen, number, isTicked),
              })
            }
          />
        ))}
        {!safety.applies && !numbers.length && (
          <p className="ns-faint">{say('No phone lines on the platform.')}</p>
        )}
        {safety.applies && (
          <p className="ns-faint">
            {numbers.length
              ? say('Calls go out only from your business’s own active numbers.')
              : say(
                  'Your business has no phone number yet. Calls go out only from your business’s own numbers.',
                )}{' '}
            {onGetNumber && (
              <button type="button" className="web-link" onClick={onGetNumber}>
                {numbers.length ? say('Get another number') : say('Get a phone number')}
              </button>
            )}
          </p>
        )}
      </fieldset>
      {safety.applies && (
        <TextSetting
          isNumber
          className="vc-number"
          path="agent.callback_number"
          label={say('Your business’s call-back number (required)')}
          hint={say(
            'Every call gives this number to anyone who wants to call the business back. It must be the business’s own number, not one of the caller numbers.',
          )}
          limit={20}
          placeholder="+972…"
          value={agent.callback_number}
          onChange={(callback_number) => set({ agent: { ...agent, callback_number } })}
        />
      )}
      <Setting path="timezone" label={say('Campaign time zone')} className="vc-short">
        <select value={timezone} onChange={({ target }) => set({ timezone: target.value })}>
          <Options of={[...new Set([timezone, ...ZONES])].map((zone) => [zone, zone])} />
        </select>
      </Setting>
      <Windows {...{ config, set, say, lang }} />
    </FormSection>
  );
}

function Windows({
  config: { windows },
  set,
  say,
  lang,
}: Pick<TimingProps, 'config' | 'set' | 'say' | 'lang'>) {
  const { list, add, adding, removing } = useItemFocus<HTMLUListElement>(windows.length);
  return (
    <>
      <ul ref={list} className="vc-rows">
        {windows.map((window, at) => {
          const change = (next: typeof window) => set({ windows: windows.with(at, next) });
          return (
            <li key={at} data-setting={`windows.${at}`}>
              <div className="vc-row">
                <div className="vc-days" role="group" aria-label={say('Days')}>
                  {WEEK.map((day) => (
                    <button
                      key={day}
                      type="button"
                      aria-pressed={window.days.includes(day)}
                      aria-label={weekdayName(day, lang)}
                      onClick={() => change(withDay(window, day))}
                    >
                      {weekdayName(day, lang, lang === 'he' ? 'narrow' : 'short')}
                    </button>
                  ))}
                </div>
                <label className="web-inline">
                  {say('From')}
                  <TextInput
                    type="time"
                    data-row-name=""
                    value={window.start}
                    onChange={(start) => change({ ...window, start })}
                  />
                </label>
                <label className="web-inline">
                  {say('Until')}
                  <TextInput
                    type="time"
                    data-row-name=""
                    value={window.end}
                    onChange={(end) => change({ ...window, end })}
                  />
                </label>
                <IconButton
                  small
                  icon="close"
                  label={say('Remove')}
                  disabled={windows.length === 1}
                  onClick={removing(() => set({ windows: windows.toSpliced(at, 1) }))}
                />
              </div>
              <Fault path={`windows.${at}`} />
            </li>
          );
        })}
      </ul>
      <AddButton
        ref={add}
        label={say('Time window')}
        disabled={windows.length >= MOST_WINDOWS}
        onClick={adding(() => set({ windows: [...windows, { days: [0], start: '10:00', end: '18:00' }] }))}
      />
    </>
  );
}

export function PaceSection({ config, set, options, say }: SectionProps) {
  const figure = { config, set };
  const USUAL_LINES = 3;
  return (
    <FormSection
      title={say('Pace, attempts and budget')}
      hint={say(
        'Platform capacity right now: {0} parallel calls. The campaign never exceeds it, whatever you set.',
        [options.capacity.lines || USUAL_LINES],
      )}
    >
      <div className="web-grid">
        <FigureSetting {...figure} name="max_concurrent" label={say('Parallel calls')} />
        <FigureSetting {...figure} name="calls_per_second" label={say('New calls per second')} />
        <FigureSetting {...figure} name="max_attempts" label={say('Attempts per contact')} />
        <FigureSetting {...figure} name="retry_after_minutes" label={say('Minutes between attempts')} />
        <FigureSetting {...figure} name="max_call_seconds" label={say('Max call length (seconds)')} />
        <FigureSetting {...figure} name="budget_usd" label={say('Budget in USD (0 = none)')} />
      </div>
      {config.purpose === 'marketing' ? (
        <p className="ns-faint">
          {say(
            'Marketing calls: only contacts marked as consenting in the list are called. Anyone who asks not to be called goes on the permanent do-not-call list.',
          )}
        </p>
      ) : (
        <Tick
          label={say('Call only contacts with recorded consent')}
          checked={config.require_consent}
          onChange={(require_consent) => set({ require_consent })}
        />
      )}
    </FormSection>
  );
}
