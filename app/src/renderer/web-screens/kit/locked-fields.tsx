import { useLayoutEffect, useRef, type ReactNode } from 'react';
import { lockFields } from '../../controls/locked-form.ts';

interface Props {
  while: boolean;
  children: ReactNode;
}

/**
 * Put this around the fields of a form that closes or empties itself once it has been sent. While it is being sent, the
 * fields take no input, because that would be lost. The focus stays.
 */
export function LockedFields({ while: isSent, children }: Props) {
  const box = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => (isSent ? lockFields(box.current!) : undefined), [isSent]);
  return (
    <div ref={box} className="locked-fields">
      {children}
    </div>
  );
}
