import { useI18n } from '../runtime/index.ts';
import { IconButton } from './icon-button.tsx';

/** A button that reads the shown data again. */
export function RefreshButton({ onClick, disabled }: { onClick(): unknown; disabled?: boolean }) {
  const { say } = useI18n();
  return <IconButton icon="refresh" label={say('Refresh')} disabled={disabled} onClick={onClick} />;
}
