import { Component, type ReactNode } from 'react';
import { useI18n } from '../runtime/index.ts';
import { ErrorLine } from './notes.tsx';

/** Shows an error and a button to try again in place of a part that failed to draw. The rest of the screen stays. */
export class Guard extends Component<{ children: ReactNode }, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError = () => ({ hasFailed: true });

  override render() {
    if (!this.state.hasFailed) return this.props.children;
    return <PartFailed onRetry={() => this.setState({ hasFailed: false })} />;
  }
}

export const PartFailed = ({ onRetry }: { onRetry(): void }) => {
  const { say } = useI18n();
  return <ErrorLine text={say('This part couldn’t be shown.')} onRetry={onRetry} />;
};
