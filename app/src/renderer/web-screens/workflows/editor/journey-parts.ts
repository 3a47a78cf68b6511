// How unsaved changes to a workflow are stored: each step and connection is a separate part, so that what somebody else
// has changed in another part stays. How many contacts have passed a part is left out, because nobody edits that.
import type { Translate } from '../words.ts';
import { normalizeJourneyGraph } from '../model/graph.ts';
import type { Page } from './open-journey.ts';

export type JourneyParts = Record<string, unknown>;

interface Part {
  id: string;
  analytics?: unknown;
}

const STEP = 'step ';
const WAY = 'connection ';

const named = (kind: string, parts: Part[]) =>
  Object.fromEntries(parts.map(({ analytics: _, ...part }) => [kind + part.id, part]));

export const partsOf = ({ name, description, graph }: Page): JourneyParts => ({
  ...{ name, description },
  ...named(STEP, graph.nodes),
  ...named(WAY, graph.edges),
});

/** Joins the parts again. `stored` has the fields that aren't edited. Connections to deleted steps are dropped. */
export function pageOfParts(parts: JourneyParts, stored: Page, tx: Translate): Page {
  const all = <One extends Part>(kind: string, before: One[]) =>
    Object.keys(parts)
      .filter((key) => key.startsWith(kind))
      .map((key) => ({ ...before.find(({ id }) => kind + id === key), ...(parts[key] as One) }));
  const { nodes, edges } = stored.graph;
  return {
    name: String(parts.name),
    description: String(parts.description),
    graph: normalizeJourneyGraph({ ...stored.graph, nodes: all(STEP, nodes), edges: all(WAY, edges) }, tx),
  };
}

/** A part as text: its name and the texts in its settings. */
export function sayPart(part: unknown): string {
  if (typeof part === 'string') return part;
  const { label = '', data = {} } = Object(part) as { label?: string; data?: object };
  return [label, ...Object.values(data)].filter((text) => text && typeof text === 'string').join('\n') || '—';
}
