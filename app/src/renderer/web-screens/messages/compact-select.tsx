import './messages.css';
import { useEffect, useId, useRef, useState, type ReactNode } from 'react';
import { Options, UserText } from '../kit/index.ts';
import { useI18n } from '../runtime/index.ts';

interface Props {
  label: ReactNode;
  options: { value: string; label: string }[];
  value: string;
  onChange(value: string): void;
  disabled?: boolean;
}

/** Keys that change the value while the list is closed. More of them may follow, so the choice doesn't fold yet. */
const MOVES = /^(Arrow|Page|Home|End|.$)/;

/** A choice that folds into one line once it is made. */
export function CompactSelect({ label, options, value, onChange, disabled }: Props) {
  const { say } = useI18n();
  const id = useId();
  const [isOpen, setOpen] = useState(true);
  const isMoving = useRef(false);
  const control = useRef<HTMLElement>(null);
  const isControl = (node: HTMLElement | null) => void (control.current = node);
  const hasTurned = useRef(false);

  function turn(open: boolean) {
    hasTurned.current = true;
    setOpen(open);
  }
  useEffect(() => {
    if (hasTurned.current) control.current?.focus();
  }, [isOpen]);

  const chosen = options.find((one) => one.value === value)?.label ?? value;
  return (
    <div className="field msg-compact">
      <span id={id}>{label}</span>
      {isOpen ? (
        <div className="ns-row">
          <select
            ref={isControl}
            className="ns-grow"
            aria-labelledby={id}
            value={value}
            disabled={disabled}
            onPointerDown={() => (isMoving.current = false)}
            onKeyDown={(event) => {
              const { key, altKey } = event;
              if (key === 'Enter') {
                event.preventDefault(); // else Enter also presses the button that gets the focus
                turn(false);
              }
              isMoving.current = !altKey && key !== ' ' && MOVES.test(key);
            }}
            onChange={({ target }) => {
              onChange(target.value);
              if (!isMoving.current) turn(false);
            }}
          >
            <Options of={options.map((one) => [one.value, one.label])} />
          </select>
          <button type="button" className="ghost" disabled={disabled} onClick={() => turn(false)}>
            {say('Done')}
          </button>
        </div>
      ) : (
        <div className="ns-row">
          <span className="ns-grow">
            <UserText text={chosen} />
          </span>
          {!disabled && (
            <button
              ref={isControl}
              type="button"
              className="ghost"
              aria-describedby={id}
              onClick={() => turn(true)}
            >
              {say('Edit')}
            </button>
          )}
        </div>
      )}
    </div>
  );
}
