import '../../controls/kept-line.css';
import { t } from '../../words/lookup.ts';
import type { CopyState } from './working-copy.ts';

/** Above a record that the owner had begun to change: old changes would else be saved along unseen. */
export const KeptLine = ({ copy }: { copy: CopyState }) =>
  copy.cameBack &&
  copy.place.isRecord &&
  copy.isBegun() && (
    <p className="kept-line" role="status">
      {t('copy_here')}
      <button type="button" className="ghost" onClick={copy.discard}>
        {t('typed_discard')}
      </button>
    </p>
  );
