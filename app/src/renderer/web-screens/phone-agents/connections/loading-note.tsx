import { useI18n } from '../../runtime/index.ts';

/** Shown while the editor loads a tab's data. If that fails, the editor says why above the tab. */
export function LoadingNote({ text, onReload }: { text: string; onReload(): void }) {
  const { say } = useI18n();
  return (
    <div className="load-note" role="status">
      {text}
      <button type="button" onClick={onReload}>
        {say('Reload')}
      </button>
    </div>
  );
}
