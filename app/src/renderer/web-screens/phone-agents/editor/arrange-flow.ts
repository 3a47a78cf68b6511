import type { VoiceFlowDocument } from '../records.ts';

const COLUMN = 320;
const ROW = 190;
const EDGE = 50;

/** Puts each step below the one that first leads to it, then all end steps in a row, then steps that aren't reached. */
export function arrangeFlow(document: VoiceFlowDocument): VoiceFlowDocument {
  const steps = new Map(document.nodes.map((step) => [step.id, step]));
  const depths = new Map([[document.start, 0]]);
  // the loop also visits what is added while it runs
  for (const [id, depth] of depths)
    for (const { target } of steps.get(id)?.exits ?? [])
      if (steps.has(target) && !depths.has(target)) depths.set(target, depth + 1);

  const last = Math.max(...depths.values()) + 1;
  const placed = new Map<number, number>();
  return {
    ...document,
    nodes: document.nodes.map((step) => {
      const row = step.kind === 'end' ? last : (depths.get(step.id) ?? last + 1);
      const column = placed.get(row) ?? 0;
      placed.set(row, column + 1);
      return { ...step, x: EDGE + column * COLUMN, y: EDGE + row * ROW };
    }),
  };
}
