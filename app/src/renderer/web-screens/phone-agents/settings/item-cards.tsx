import type { ReactNode } from 'react';
import { useI18n } from '../../runtime/index.ts';
import { useItemFocus } from '../item-focus.ts';

interface Props<Item> {
  items: Item[];
  /** Must stay the same while the item is edited. Use the position if the item has no id. */
  idOf(item: Item, at: number): string | number;
  /** The item's name for screen readers. */
  nameOf(item: Item, at: number): string;
  addLabel: string;
  /** "Remove" by default. */
  removeLabel?: string;
  isFull?: boolean;
  onAdd(): void;
  onRemove(item: Item, at: number): void;
  /** The fields of one item. */
  children(item: Item, at: number): ReactNode;
}

/** A short list whose items are edited in place. The focus goes to a new item, or to "Add" after one was removed. */
export function ItemCards<Item>(props: Props<Item>) {
  const { items, idOf, nameOf, addLabel, removeLabel, isFull, onAdd, onRemove, children } = props;
  const { say } = useI18n();
  const { list, add, adding, removing } = useItemFocus<HTMLUListElement>(items.length);

  return (
    <>
      <ul ref={list} className="voice-items">
        {items.map((item, at) => (
          <li key={idOf(item, at)} className="ns-card" aria-label={nameOf(item, at)}>
            {children(item, at)}
            <button type="button" className="ghost tiny-btn" onClick={removing(() => onRemove(item, at))}>
              {removeLabel ?? say('Remove')}
            </button>
          </li>
        ))}
      </ul>
      <button ref={add} type="button" disabled={isFull} onClick={adding(onAdd)}>
        {addLabel}
      </button>
    </>
  );
}
