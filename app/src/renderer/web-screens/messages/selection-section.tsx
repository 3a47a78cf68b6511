import './messages.css';
import { useId, useRef, useState, type ReactNode } from 'react';
import { UserText } from '../kit/index.ts';
import { useI18n } from '../runtime/index.ts';

interface Props {
  label: string;
  /** What is chosen; empty while nothing is chosen. */
  summary: string;
  initiallyOpen?: boolean;
  /** `close` folds the section, for example once something was chosen. */
  children: ReactNode | ((close: () => void) => ReactNode);
}

/** A choice that folds into one line with its name and what is chosen. */
export function SelectionSection({ label, summary, initiallyOpen = true, children }: Props) {
  const { say } = useI18n();
  const id = useId();
  const [isOpen, setOpen] = useState(initiallyOpen || !summary);
  const toggle = useRef<HTMLButtonElement>(null);
  function close() {
    setOpen(false);
    toggle.current?.focus(); // the pressed button is about to be hidden
  }
  return (
    <section className="msg-selection" aria-labelledby={`${id}-label`}>
      <header className="ns-row">
        <span className="ns-grow">
          <small className="muted" id={`${id}-label`}>
            {label}
          </small>
          <strong>{summary ? <UserText text={summary} /> : say('Not selected')}</strong>
        </span>
        <button
          ref={toggle}
          type="button"
          className="ghost"
          aria-expanded={isOpen}
          aria-controls={id}
          aria-describedby={`${id}-label`}
          onClick={() => setOpen(!isOpen)}
        >
          {isOpen ? say('Done') : say('Edit')}
        </button>
      </header>
      <div id={id} hidden={!isOpen}>
        {typeof children === 'function' ? children(close) : children}
      </div>
    </section>
  );
}
