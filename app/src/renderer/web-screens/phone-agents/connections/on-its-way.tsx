import { useI18n } from '../../runtime/index.ts';

/** In the place of what a task of the editor reads. Its failure shows above, and the button is the way to try again. */
export function OnItsWay({ text, onReload }: { text: string; onReload(): void }) {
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
