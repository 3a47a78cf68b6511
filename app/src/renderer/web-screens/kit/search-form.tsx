import { useState } from 'react';
import { useI18n } from '../runtime/index.ts';
import { Icon } from './icon.tsx';

interface Props {
  label: string;
  placeholder?: string;
  /** The text to begin with. */
  first?: string;
  onSearch(text: string): void;
}

/** A search form. It searches when it is submitted, and shows everything again once it is emptied. */
export function SearchForm({ label, placeholder = label, first = '', onSearch }: Props) {
  const { say } = useI18n();
  const [typed, setTyped] = useState(first);
  return (
    <form
      className="web-search"
      role="search"
      onSubmit={(event) => {
        event.preventDefault();
        onSearch(typed.trim());
      }}
    >
      <input
        type="search"
        dir="auto"
        aria-label={label}
        placeholder={placeholder}
        value={typed}
        onChange={({ target: { value } }) => {
          setTyped(value);
          if (!value) onSearch('');
        }}
      />
      <button type="submit" className="ghost" aria-label={say('Search')} data-tip={say('Search')}>
        <Icon name="search" size={14} />
      </button>
    </form>
  );
}
