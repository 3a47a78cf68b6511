import { useMemo, useState } from 'react';
import type { Copy } from '../copy.ts';
import type { Edit } from '../model/edits.ts';
import type { JourneyGraph } from '../model/graph.ts';
import type { JourneyFields, JourneyWorkflow } from '../requests.ts';
import {
  amendGraph,
  applyEdit,
  changeGraph,
  changePage,
  isEdited,
  keepSaved,
  openJourney,
  redo,
  select,
  takeAnswer,
  undo,
  type Panel,
  type Selection,
} from './open-journey.ts';

export type JourneyDocument = ReturnType<typeof useOpenJourney>;
type Change = (graph: JourneyGraph) => JourneyGraph;

export function useOpenJourney(journey: JourneyWorkflow, tx: Copy) {
  const [now, setNow] = useState(() => openJourney(journey, tx));
  // the same functions all the time: cards hold them
  const actions = useMemo(
    () => ({
      rename: (name: string) => setNow((was) => changePage(was, (page) => ({ ...page, name }), 'name')),
      changeGraph: (next: Change, typing?: string) => setNow((was) => changeGraph(was, next, typing)),
      apply: (edit: Edit) => setNow((was) => applyEdit(was, edit)),
      amend: (next: Change) => setNow((was) => amendGraph(was, next)),
      undo: () => setNow(undo),
      redo: () => setNow(redo),
      select: (what: Selection) => setNow((was) => select(was, what)),
      showPanel: (panel: Panel) => setNow((was) => ({ ...was, panel })),
      preview: (previewed: string) => setNow((was) => ({ ...was, previewed })),
      saved: (fields: JourneyFields) => setNow((was) => keepSaved(was, fields)),
      replace: (answer: JourneyWorkflow) => setNow((was) => takeAnswer(was, answer, tx)),
    }),
    [tx],
  );
  const { edits, settings, selected, panel, previewed } = now;
  return {
    ...actions,
    ...edits.present,
    ...{ settings, selected, panel, previewed },
    isDirty: isEdited(now),
    canUndo: !!edits.past.length,
    canRedo: !!edits.future.length,
    fields: { ...edits.present, settings } satisfies JourneyFields,
  };
}
