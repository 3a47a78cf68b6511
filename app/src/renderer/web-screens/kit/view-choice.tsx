// Shows a collection as a table or as cards. The choice is stored on this computer.
import { useState } from 'react';
import { storeChoice, storedChoice } from '../../shared/stored-choices.ts';
import { useI18n } from '../runtime/index.ts';
import { Icon } from './icon.tsx';

export type View = 'table' | 'cards';

const VIEWS = [
  ['table', 'list'],
  ['cards', 'grid'],
] as const;

export function useStoredView(id: string): [View, (view: View) => void] {
  const key = `qve2:audience:view:${id}`;
  const [view, setView] = useState<View>(() => (storedChoice(key) === 'cards' ? 'cards' : 'table'));
  function choose(next: View) {
    setView(next);
    storeChoice(key, next);
  }
  return [view, choose];
}

export function ViewToggle({ value, onChange }: { value: View; onChange(view: View): void }) {
  const { t } = useI18n();
  return (
    <div className="segmented" role="group" aria-label={t('statusWords.view')}>
      {VIEWS.map(([view, icon]) => (
        <button
          key={view}
          type="button"
          aria-label={t(`statusWords.${view}`)}
          data-tip={t(`statusWords.${view}`)}
          aria-pressed={view === value}
          onClick={() => onChange(view)}
        >
          <Icon name={icon} size={14} />
        </button>
      ))}
    </div>
  );
}
