import { useState } from 'react';
import { onEnter } from '../../../shared/keys.ts';
import { searchable } from '../../../words/searchable.ts';
import { Dialog, Icon } from '../../kit/index.ts';
import { useJourneyWords } from '../words.ts';
import { lookOf } from './to-canvas.ts';

interface Props {
  nodeTypes: readonly string[];
  onPick(type: string): void;
  onClose(): void;
}

/** A dialog that finds a kind of step by its name. */
export function JourneyCommandPalette({ nodeTypes, onPick, onClose }: Props) {
  const tx = useJourneyWords();
  const [query, setQuery] = useState('');
  const wanted = searchable(query.trim());
  const items = nodeTypes
    .map((type) => ({ type, label: tx(`workflow.add.${type}`), ...lookOf(type) }))
    .filter(({ type, label }) => searchable(`${label} ${type.replaceAll('_', ' ')}`).includes(wanted));
  return (
    <Dialog title={tx('workflow.openCommands')} onClose={onClose}>
      <input
        type="search"
        dir="auto"
        data-autofocus
        aria-label={tx('workflow.commandPlaceholder')}
        placeholder={tx('workflow.commandPlaceholder')}
        value={query}
        onChange={({ target }) => setQuery(target.value)}
        onKeyDown={({ nativeEvent }) => onEnter(() => items[0] && onPick(items[0].type))(nativeEvent)}
      />
      {!items.length && <p className="muted">{tx('workflow.commandNoResults')}</p>}
      <ul className="journey-finder">
        {items.map(({ type, label, icon, accent }) => (
          <li key={type}>
            <button type="button" className="ghost" onClick={() => onPick(type)}>
              <span style={{ color: accent }}>
                <Icon name={icon} />
              </span>
              <span>
                {label}
                <small className="muted">{tx(`workflow.about.${type}`)}</small>
              </span>
            </button>
          </li>
        ))}
      </ul>
      <p className="ns-faint">{tx('workflow.commandHint')}</p>
    </Dialog>
  );
}

const SHORTCUTS = [
  ['Ctrl/Cmd + K', 'commands'],
  ['Ctrl/Cmd + S', 'save'],
  ['Ctrl/Cmd + Z', 'undo'],
  ['Ctrl/Cmd + Y', 'redo'],
  ['F', 'fit'],
  ['L', 'layout'],
  ['V', 'validate'],
  ['Right click', 'context'],
  ['Del', 'delete'],
] as const;

export function JourneyShortcuts({ onClose }: { onClose(): void }) {
  const tx = useJourneyWords();
  return (
    <Dialog title={tx('workflow.shortcutsTitle')} onClose={onClose}>
      <dl className="web-details">
        {SHORTCUTS.map(([keys, what]) => (
          <div key={what}>
            <dt>{tx(`workflow.shortcut.${what}`)}</dt>
            <dd>
              <kbd dir="ltr">{what === 'context' ? tx('workflow.rightClick') : keys}</kbd>
            </dd>
          </div>
        ))}
      </dl>
    </Dialog>
  );
}
