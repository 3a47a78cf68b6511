import { useI18n } from '../runtime/index.ts';
import { Icon } from './icon.tsx';

/** A button that reads the shown data again. */
export function RefreshButton({ onClick, disabled }: { onClick(): unknown; disabled?: boolean }) {
  const { say } = useI18n();
  return (
    <button
      type="button"
      className="ghost"
      aria-label={say('Refresh')}
      data-tip={say('Refresh')}
      disabled={disabled}
      onClick={onClick}
    >
      <Icon name="refresh" />
    </button>
  );
}
