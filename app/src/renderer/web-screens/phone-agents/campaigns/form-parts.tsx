// The parts of which the sections of the campaign form are made.
import { createContext, useContext, type ReactNode } from 'react';
import { Failure, Field, ParsedInput, ParsedText, TextInput } from '../../kit/index.ts';
import type { Speech } from '../../runtime/index.ts';
import { FIGURES, linesOf, readFigure, type FigureName, type FormFault } from './campaign-form.ts';
import type { CampaignAgentSettings, VoiceCampaignConfig, VoiceCampaignOptions } from './records.ts';

export interface SectionProps {
  config: VoiceCampaignConfig;
  set(change: Partial<VoiceCampaignConfig>): void;
  options: VoiceCampaignOptions;
  say: Speech['say'];
}

export type SetAgent = (change: Partial<CampaignAgentSettings>) => void;

export const CurrentFault = createContext<FormFault | undefined>(undefined);

/** The fault of the setting at `path`, if the setting has one. */
export function Fault({ path }: { path: string }) {
  const fault = useContext(CurrentFault);
  if (fault?.path !== path) return null;
  return <Failure>{fault.text}</Failure>;
}

interface SettingProps {
  /** The setting's path in the campaign, by which a `FormFault` names the setting. */
  path: string;
  label: string;
  hint?: string;
  className?: string;
  children: ReactNode;
}

export const Setting = ({ path, label, hint, className = '', children }: SettingProps) => (
  <div className={`vc-setting ${className}`} data-setting={path}>
    <Field label={label}>{children}</Field>
    {hint && <p className="ns-faint">{hint}</p>}
    <Fault path={path} />
  </div>
);

interface LineProps extends Omit<SettingProps, 'children'> {
  value: string;
  onChange(text: string): void;
  limit: number;
  placeholder?: string;
  /** Makes the field a text area with this many lines. */
  rows?: number;
  /** Whether the text is a phone number. */
  isNumber?: boolean;
  autoFocus?: boolean;
}

export const TextSetting = ({
  value,
  onChange,
  limit,
  placeholder,
  rows,
  isNumber,
  autoFocus,
  ...rest
}: LineProps) => (
  <Setting {...rest}>
    {rows ? (
      <textarea
        dir="auto"
        rows={rows}
        maxLength={limit}
        placeholder={placeholder}
        value={value}
        onChange={({ target }) => onChange(target.value)}
      />
    ) : (
      <TextInput
        {...(isNumber && { type: 'tel', dir: 'ltr', className: 'web-ltr' })}
        autoFocus={autoFocus}
        maxLength={limit}
        placeholder={placeholder}
        value={value}
        onChange={onChange}
      />
    )}
  </Setting>
);

interface LinesProps {
  path: string;
  label: string;
  value: string[];
  onChange(lines: string[]): void;
}

/** A list with one entry per line. */
export const LinesSetting = ({ value, onChange, ...rest }: LinesProps) => (
  <Setting {...rest}>
    <ParsedText
      name={rest.path}
      rows={3}
      value={value}
      parse={linesOf}
      format={(lines) => lines.join('\n')}
      onChange={onChange}
    />
  </Setting>
);

interface FigureProps extends Pick<SectionProps, 'config' | 'set'> {
  name: FigureName;
  label: string;
}

export const FigureSetting = ({ name, label, config, set }: FigureProps) => (
  <Setting path={name} label={label}>
    <ParsedInput
      dir="ltr"
      className="web-ltr"
      inputMode={'step' in FIGURES[name] ? 'decimal' : 'numeric'}
      value={config[name]}
      parse={(text) => readFigure(name, text)}
      format={String}
      onChange={(value) => set({ [name]: value })}
    />
  </Setting>
);

interface FormSectionProps {
  title: string;
  hint?: string;
  children: ReactNode;
}

export const FormSection = ({ title, hint, children }: FormSectionProps) => (
  <section className="vc-section" aria-label={title}>
    <h3>{title}</h3>
    {hint && <p className="muted">{hint}</p>}
    {children}
  </section>
);

interface ChoiceProps {
  name: string;
  checked: boolean;
  onChoose(): void;
  label: string;
  line: string;
}

/** A radio button, with a line that explains the choice. */
export const Choice = ({ name, checked, onChoose, label, line }: ChoiceProps) => (
  <label className="vc-choice">
    <input type="radio" name={name} checked={checked} onChange={onChoose} />
    <span>
      <strong>{label}</strong>
      <span className="ns-faint">{line}</span>
    </span>
  </label>
);

interface TickProps {
  label: ReactNode;
  checked: boolean;
  onChange(isTicked: boolean): void;
}

export const Tick = ({ label, checked, onChange }: TickProps) => (
  <label className="vc-tick">
    <input type="checkbox" checked={checked} onChange={({ target }) => onChange(target.checked)} />
    <span>{label}</span>
  </label>
);
