import type { ReactNode } from 'react';
import { Dialog } from '../kit/index.ts';

interface CallDialogProps {
  title: string;
  /** Called on Escape and by the close button. */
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
