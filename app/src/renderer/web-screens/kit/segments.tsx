interface SegmentsProps<Id extends string> {
  /** The name of the group for screen readers. Not needed if a text around the buttons names them. */
  label?: string;
  /** The text of each button. */
  names: Record<Id, string>;
  value: NoInfer<Id>;
  disabled?: boolean;
  onChange(id: NoInfer<Id>): void;
}

/** A row of buttons, of which one is chosen. */
export const Segments = <Id extends string>({
  label,
  names,
  value,
  disabled,
  onChange,
}: SegmentsProps<Id>) => (
  <div className="segmented" role={label && 'group'} aria-label={label}>
    {(Object.keys(names) as Id[]).map((id) => (
      <button
        key={id}
        type="button"
        aria-pressed={id === value}
        disabled={disabled}
        onClick={() => onChange(id)}
      >
        {names[id]}
      </button>
    ))}
  </div>
);
