import '../../controls/earlier-changes-note.css';
import { useSyncExternalStore } from 'react';
import { t } from '../../words/lookup.ts';
import type { CopyState } from './working-copy.ts';

/** Tells the owner that a record opens with changes they began earlier, which would otherwise be saved unnoticed. */
export function EarlierChangesNote({ copy }: { copy: CopyState }) {
  const changes = useSyncExternalStore(copy.onTurn, copy.oldChanges);
  if (!changes || !copy.place.isRecord) return null;
  return (
    <p className="earlier-changes" role="status">
      {t('copy_here')}
      <button type="button" className="ghost" disabled={changes === 'sent'} onClick={copy.discard}>
        {t('typed_discard')}
      </button>
    </p>
  );
}
