import type { ReactNode } from 'react';
import { Dialog } from '../kit/index.ts';

interface CallDialogProps {
  title: string;
  /** Escape and the cross ask for it. */
  onClose(): void;
  busy?: boolean;
  asksItself?: boolean;
  className?: string;
  children: ReactNode;
}

/** The frame of the large dialogs of this screen. */
export const CallDialog = ({ className = 'wide', ...rest }: CallDialogProps) => (
  <Dialog {...rest} className={`voice-dialog ${className}`} />
);
