// Small badges, figures and pieces of text.
import { useId, type ReactNode } from 'react';
import { inOneLine } from '../../../shared/short-text.ts';
import { useI18n } from '../runtime/index.ts';
import { Icon } from './icon.tsx';
import { formatCount } from './times.ts';

export type Tone = 'default' | 'green' | 'amber' | 'red' | 'blue';

const looks: Record<Tone, string> = { default: '', green: 'ok', amber: 'warn', red: 'bad', blue: 'accent' };

export const ToneBadge = ({ tone = 'default', children }: { tone?: Tone; children: ReactNode }) => (
  <span className={`ns-badge ${looks[tone]}`}>{children}</span>
);

interface Text {
  text: string;
  /** Whether the text is the name of its row, by which the buttons of different rows can be told apart. */
  namesRow?: boolean;
}

/** Text that people wrote, in its own direction. */
export const UserText = ({ text, namesRow }: Text) => (
  <bdi dir="auto" data-row-name={namesRow && ''}>
    {text}
  </bdi>
);

/** A number, an address or a code, which reads from the left in any language. */
export const Ltr = ({ text, namesRow }: Text) => (
  <span className="web-ltr" data-row-name={namesRow && ''}>
    {text}
  </span>
);

/** A question mark that opens a short note. */
export function HelpTip({ label, children }: { label: string; children: ReactNode }) {
  const id = useId();
  return (
    <details className="web-help">
      <summary aria-label={label} data-tip={label} aria-controls={id}>
        ?
      </summary>
      <div id={id} role="note">
        {children}
      </div>
    </details>
  );
}

/** A figure with its label. */
export function StatTile({
  label,
  value,
  displayValue,
}: {
  label: string;
  value?: number;
  displayValue?: ReactNode;
}) {
  const { lang } = useI18n();
  return (
    <div className="web-stat">
      <span>{label}</span>
      <strong>{displayValue ?? formatCount(value, lang)}</strong>
    </div>
  );
}

export const DetailSection = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="web-details">
    <h3>{title}</h3>
    <dl>{children}</dl>
  </section>
);

export const DetailRow = ({ label, value }: { label: string; value: ReactNode }) => (
  <div>
    <dt>{label}</dt>
    <dd dir="auto">{value || '—'}</dd>
  </div>
);

interface FilterChipProps {
  active: boolean;
  onClick(): void;
  label: string;
  count: number;
}

export function FilterChip({ active, onClick, label, count }: FilterChipProps) {
  const { lang } = useI18n();
  return (
    <button type="button" className="web-chip" aria-pressed={active} onClick={onClick}>
      {label} <span className="muted">{formatCount(count, lang)}</span>
    </button>
  );
}

/** A chosen item with a button that removes it. */
export const Chip = ({
  text,
  removeLabel,
  onRemove,
}: {
  text: string;
  removeLabel: string;
  onRemove(): void;
}) => (
  <li className="web-chip">
    <UserText text={text} namesRow />
    <button type="button" className="ghost tiny-btn" aria-label={removeLabel} onClick={onRemove}>
      <Icon name="close" size={12} />
    </button>
  </li>
);

/** Puts `value` into the sentence at `{value}`, or after the sentence if it has no such place. */
export function valueInText(text: string, value: ReactNode) {
  const [before = '', ...after] = text.split('{value}');
  return (
    <>
      {before}
      {after.length ? '' : ' '}
      <bdi>{value}</bdi>
      {after.join('{value}')}
    </>
  );
}

/** The text on one line. If it has more than `max` characters, its end is replaced by "...". */
export function shortenText(text: string, max = 86): string {
  const line = inOneLine(text);
  return line.length > max ? `${line.slice(0, max - 1).trim()}...` : line;
}
