import { Handle, Position, useOptionsStore, useUpdateNodeInternals } from '@xyflow/react';
import { useEffect, useRef, type CSSProperties, type KeyboardEvent, type ReactNode } from 'react';
import { useI18n } from '../../runtime/index.ts';

interface GraphCardProps {
  id: string;
  name: string;
  /** Screen readers read the card's whole text in place of `name`. For cards whose text contains the name. */
  isReadWhole?: boolean;
  isSelected?: boolean;
  /** The direction of connections. "across" is mirrored in right-to-left languages. */
  flow: 'across' | 'down';
  hasEntry?: boolean;
  hasExit?: boolean;
  /** Called on Enter or Space on the card. */
  onOpen?(): void;
  className?: string;
  style?: CSSProperties;
  children: ReactNode;
}

const SIDES = {
  across: [Position.Left, Position.Right],
  back: [Position.Right, Position.Left],
  down: [Position.Top, Position.Bottom],
} as const;

/** The card of one node, with handles for its connections. With the keyboard, the card is used like a button. */
export function GraphCard({
  id,
  name,
  isReadWhole = false,
  isSelected = false,
  flow,
  hasEntry = true,
  hasExit = true,
  onOpen,
  className = '',
  style,
  children,
}: GraphCardProps) {
  const { say, dir, isRTL } = useI18n();
  const [entry, exit] = SIDES[flow === 'across' && isRTL ? 'back' : flow];
  const measure = useUpdateNodeInternals();
  const measured = useRef(entry);
  useEffect(() => {
    // skipped on the first drawing, since the view would then be fitted to this card alone
    if (measured.current !== entry) measure(id);
    measured.current = entry;
  }, [measure, id, entry]);

  function press(event: KeyboardEvent) {
    if (event.target !== event.currentTarget || !['Enter', ' '].includes(event.key)) return;
    event.preventDefault();
    event.stopPropagation();
    onOpen?.();
  }
  const mayConnect = useOptionsStore(({ nodesConnectable }) => nodesConnectable);
  const handle = mayConnect ? { role: 'button', tabIndex: 0 } : { 'aria-hidden': true };
  return (
    <>
      {hasEntry && (
        <Handle type="target" position={entry} {...handle} aria-label={say('Connect to {0}', [name])} />
      )}
      <div
        dir={dir}
        className={`graph-card ${className}`}
        style={style}
        role="button"
        tabIndex={0}
        aria-label={isReadWhole ? undefined : name}
        data-name={name}
        aria-pressed={isSelected}
        onKeyDown={press}
      >
        {children}
      </div>
      {hasExit && (
        <Handle type="source" position={exit} {...handle} aria-label={say('Connect from {0}', [name])} />
      )}
    </>
  );
}
