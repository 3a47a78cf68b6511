import { useMemo, useState } from 'react';
import type { Copy } from '../copy.ts';
import type { Edit } from '../model/edits.ts';
import { normalizeJourneyGraph, type JourneyGraph } from '../model/graph.ts';
import type { JourneyFields, JourneyWorkflow } from '../requests.ts';

/** What one step back brings back. */
interface Page {
  name: string;
  description: string;
  graph: JourneyGraph;
}

const MOST_STEPS = 80;

export type JourneyDocument = ReturnType<typeof useDocument>;

/** The journey that is open, as the owner has edited it. Opening one edits nothing, whatever had to be repaired. */
export function useDocument(journey: JourneyWorkflow, tx: Copy) {
  const [state, setState] = useState(() => {
    const page = pageOf(journey, tx);
    return {
      page,
      saved: page,
      settings: journey.settings,
      past: [] as Page[],
      future: [] as Page[],
      /** Of the field that is being typed in: its letters are one step. */
      typing: '',
      selected: { node: page.graph.nodes[0]?.id, edge: undefined } as Pick<Edit, 'node' | 'edge'>,
    };
  });

  // the same functions all the time: cards hold them
  const actions = useMemo(() => {
    const change = (next: (page: Page) => Page, typing = '') =>
      setState((now) => {
        const page = next(now.page);
        if (page === now.page) return now;
        const isSameField = !!typing && typing === now.typing;
        const past = isSameField ? now.past : [...now.past, now.page].slice(-MOST_STEPS);
        return { ...now, page, past, future: [], typing };
      });
    const step = (from: 'past' | 'future', to: 'past' | 'future') =>
      setState((now) => {
        const page = now[from].at(-1);
        if (!page) return now;
        return {
          ...now,
          page,
          typing: '',
          [from]: now[from].slice(0, -1),
          [to]: [...now[to], now.page],
        };
      });
    const select = (selected: Pick<Edit, 'node' | 'edge'>) => setState((now) => ({ ...now, selected }));

    return {
      select,
      rename: (name: string) => change((page) => ({ ...page, name }), 'name'),
      describe: (description: string) => change((page) => ({ ...page, description }), 'description'),
      /** `typing` names the field, when it is one that is typed in. */
      changeGraph: (next: (graph: JourneyGraph) => JourneyGraph, typing?: string) =>
        change((page) => {
          const graph = next(page.graph);
          return graph === page.graph ? page : { ...page, graph };
        }, typing),
      /** A change that also selects something. */
      apply(edit: Edit | undefined) {
        if (!edit) return;
        change((page) => ({ ...page, graph: edit.graph }));
        select({ node: edit.node, edge: edit.edge });
      },
      undo: () => step('past', 'future'),
      redo: () => step('future', 'past'),
      /** The platform has what was shown then. */
      saved: (fields: JourneyFields) =>
        setState((now) => ({ ...now, saved: now.page, settings: fields.settings, typing: '' })),
      /** The platform's own answer takes the place of what was sent. */
      replace: (answer: JourneyWorkflow) =>
        setState((now) => {
          const page = pageOf(answer, tx);
          return { ...now, page, saved: page, settings: answer.settings, typing: '' };
        }),
      /** What the owner hasn't done: new counters, the usual sender. It asks for no saving. */
      amend: (next: (graph: JourneyGraph) => JourneyGraph) =>
        setState((now) => {
          const page = { ...now.page, graph: next(now.page.graph) };
          return { ...now, page, saved: now.saved === now.page ? page : now.saved };
        }),
    };
  }, [tx]);

  const { page, saved, settings, selected, past, future } = state;
  return {
    ...actions,
    ...page,
    settings,
    selected,
    isDirty: page !== saved,
    canUndo: !!past.length,
    canRedo: !!future.length,
    fields: { ...page, settings } satisfies JourneyFields,
  };
}

const pageOf = ({ name, description, graph }: JourneyWorkflow, tx: Copy): Page => ({
  name,
  description,
  graph: normalizeJourneyGraph(graph, tx),
});
