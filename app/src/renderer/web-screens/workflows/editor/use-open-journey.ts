import { useEffect, useInsertionEffect, useMemo, useState } from 'react';
import { route } from '../../../../shared/platform-path.ts';
import { endCopies, openCopy } from '../../../controls/working-copy.ts';
import { useScreen } from '../../runtime/index.ts';
import type { Translate } from '../words.ts';
import type { Edit } from '../model/edits.ts';
import type { JourneyGraph } from '../model/graph.ts';
import type { JourneyFields, JourneyWorkflow } from '../requests.ts';
import { pageOfParts, partsOf, type JourneyParts } from './journey-parts.ts';
import {
  updateWithoutEdit,
  applyEdit,
  changeGraph,
  changePage,
  discardEdits,
  mergeTheirs,
  isEdited,
  keepSaved,
  openJourney,
  pageOf,
  redo,
  select,
  takeAnswer,
  undo,
  type OpenJourney,
  type Panel,
  type Selection,
} from './open-journey.ts';

export type JourneyDocument = ReturnType<typeof useOpenJourney>;
type Change = (graph: JourneyGraph) => JourneyGraph;

export function useOpenJourney(journey: JourneyWorkflow, tx: Translate) {
  const { copyOf } = useScreen();
  const withParts = (was: OpenJourney, parts: JourneyParts) =>
    changePage(was, () => pageOfParts(parts, was.saved, tx));
  const path = route`/api/audience/workflows?limit=500#${journey.id}`;
  const [copy] = useState(() =>
    openCopy(copyOf('workflow', journey.id, path), partsOf(pageOf(journey, tx)), (returned) =>
      setNow((was) => withParts(was, returned)),
    ),
  );
  const [now, setNow] = useState(() => {
    const opened = openJourney(journey, tx);
    return copy.cameBack ? withParts(opened, copy.value()) : opened;
  });
  const { saved, edits } = now;
  const [discards, setDiscards] = useState(0);
  useInsertionEffect(() => copy.leave, [copy]);
  useEffect(() => {
    copy.mergeRecord(partsOf(saved));
    copy.change(partsOf(edits.present));
  }, [copy, saved, edits.present]);

  // memoized, because the cards on the canvas hold these functions
  const actions = useMemo(
    () => ({
      rename: (name: string) => setNow((was) => changePage(was, (page) => ({ ...page, name }), 'name')),
      changeGraph: (next: Change, typing?: string) => setNow((was) => changeGraph(was, next, typing)),
      apply: (edit: Edit) => setNow((was) => applyEdit(was, edit)),
      amend: (next: Change) => setNow((was) => updateWithoutEdit(was, next)),
      undo: () => setNow(undo),
      redo: () => setNow(redo),
      select: (what: Selection) => setNow((was) => select(was, what)),
      showPanel: (panel: Panel) => setNow((was) => ({ ...was, panel })),
      preview: (previewed: string) => setNow((was) => ({ ...was, previewed })),
      follow: (theirs: Parameters<typeof mergeTheirs>[1]) => setNow((was) => mergeTheirs(was, theirs)),
      /** Discards the edits, and what is half typed in the forms of the steps. */
      discard() {
        copy.end();
        endCopies(copy.place);
        setNow(discardEdits);
        setDiscards((was) => was + 1);
      },
      saved: (fields: JourneyFields) => setNow((was) => keepSaved(was, fields)),
      replace: (answer: JourneyWorkflow) => setNow((was) => takeAnswer(was, answer, tx)),
    }),
    [tx, copy],
  );
  const { settings, selected, panel, previewed } = now;
  return {
    ...actions,
    copy,
    ...edits.present,
    ...{ settings, selected, panel, previewed },
    /** Changes when all edits are discarded. Use this as `key` of forms that keep what is typed in them. */
    discards,
    isDirty: isEdited(now),
    canUndo: !!edits.past.length,
    canRedo: !!edits.future.length,
  };
}
