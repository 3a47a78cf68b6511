import { useId, useState, type KeyboardEvent } from 'react';
import { isComposing } from '../../../shared/keys.ts';
import { searchable } from '../../../words/searchable.ts';
import { Chip } from '../../kit/index.ts';
import { useI18n } from '../../runtime/index.ts';

const MOST_SHOWN = 50;

interface Props {
  label: string;
  values: string[];
  /** All tags, including the chosen ones. */
  options: string[];
  onChange(values: string[]): void;
}

export function TagPicker({ label, values, options, onChange }: Props) {
  const { say } = useI18n();
  const id = useId();
  const [typed, setTyped] = useState('');
  const [isOpen, setOpen] = useState(false);
  const [at, setAt] = useState(0);
  const wanted = searchable(typed);
  const found = [...new Set(options)]
    .filter((tag) => !values.includes(tag) && searchable(tag).includes(wanted))
    .slice(0, MOST_SHOWN);

  function choose(tag: string) {
    onChange([...values, tag]);
    setTyped('');
    setAt(0);
    setOpen(false);
  }

  function press(event: KeyboardEvent) {
    if (isComposing(event.nativeEvent)) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      event.preventDefault();
      setOpen(true);
      setAt(Math.max(0, Math.min(at + step, found.length - 1)));
    } else if (event.key === 'Enter' && isOpen) {
      event.preventDefault();
      if (found[at] !== undefined) choose(found[at]);
    } else if (event.key === 'Escape' && isOpen) {
      event.preventDefault();
      event.stopPropagation();
      setOpen(false);
    }
  }

  return (
    <div
      className="field aud-tags"
      onBlur={({ currentTarget, relatedTarget }) => currentTarget.contains(relatedTarget) || setOpen(false)}
    >
      <label htmlFor={id}>{label}</label>
      <input
        id={id}
        dir="auto"
        role="combobox"
        autoComplete="off"
        aria-expanded={isOpen}
        aria-controls={`${id}-tags`}
        aria-activedescendant={isOpen && found.length ? `${id}-${at}` : undefined}
        placeholder={say('Search and select tags…')}
        value={typed}
        onFocus={() => setOpen(true)}
        onChange={({ target }) => {
          setTyped(target.value);
          setAt(0);
          setOpen(true);
        }}
        onKeyDown={press}
      />
      <ul id={`${id}-tags`} role="listbox" aria-label={label} hidden={!isOpen || !found.length}>
        {found.map((tag, index) => (
          <li
            key={tag}
            id={`${id}-${index}`}
            role="option"
            aria-selected={index === at}
            dir="auto"
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => choose(tag)}
          >
            {tag}
          </li>
        ))}
      </ul>
      {isOpen && !found.length && (
        <p className="ns-faint">{say('No matching tags. Tags come from your contacts.')}</p>
      )}
      {!!values.length && (
        <ul className="ns-row">
          {values.map((tag) => (
            <Chip
              key={tag}
              text={tag}
              removeLabel={say('Remove tag {0}', [tag])}
              onRemove={() => onChange(values.filter((one) => one !== tag))}
            />
          ))}
        </ul>
      )}
    </div>
  );
}
