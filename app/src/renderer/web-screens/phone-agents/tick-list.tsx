import type { ReactNode } from 'react';
import { withOrWithout } from '../../shared/with-or-without.ts';
import { useRowsOnScroll } from '../kit/index.ts';

interface TickListProps {
  legend: string;
  options: readonly { id: string; name: string }[];
  /** Ids, in the order in which they were ticked. */
  chosen: readonly string[];
  onChange(chosen: string[]): void;
  /** How many can be ticked at most. */
  most?: number;
  /** A note below the list. */
  children?: ReactNode;
}

/** A list with a checkbox for each option. Chosen ids that are no longer offered stay, so that they can be unticked. */
export function TickList({ legend, options, chosen, onChange, most = Infinity, children }: TickListProps) {
  const { rows, list } = useRowsOnScroll([...options, ...goneFrom(options, chosen)]);
  return (
    <fieldset ref={list} className="web-checks voice-ticks">
      <legend>{legend}</legend>
      {rows.map(({ id, name }) => (
        <label key={id}>
          <input
            type="checkbox"
            checked={chosen.includes(id)}
            disabled={!chosen.includes(id) && chosen.length >= most}
            onChange={({ target }) => onChange(withOrWithout(chosen, id, target.checked))}
          />
          <bdi>{name}</bdi>
        </label>
      ))}
      {children && <p className="ns-faint">{children}</p>}
    </fieldset>
  );
}

const goneFrom = (options: TickListProps['options'], chosen: readonly string[]) =>
  chosen.filter((id) => !options.some((one) => one.id === id)).map((id) => ({ id, name: id }));
