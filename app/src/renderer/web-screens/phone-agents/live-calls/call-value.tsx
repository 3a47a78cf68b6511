import { useI18n } from '../../runtime/index.ts';
import { toolFieldLabel, toolStatusLabel } from './labels.ts';

/** Data that was sent to a tool or returned by it, of any kind. `field` is the key of the value. */
export function CallValueView({ value, field }: { value: unknown; field?: string }) {
  const { lang } = useI18n();
  if (value === null || value === undefined) return <>—</>;
  if (typeof value !== 'object') {
    const text = String(value);
    return <bdi dir="auto">{field === 'status' ? toolStatusLabel(text, lang) : text}</bdi>;
  }
  return (
    <dl className="lc-value">
      {Object.entries(value).map(([key, part]) => (
        <div key={key}>
          <dt>{toolFieldLabel(key, lang)}</dt>
          <dd>
            <CallValueView value={part} field={key} />
          </dd>
        </div>
      ))}
    </dl>
  );
}
