// Edits of a flow by the canvas and the inspector. Each returns a new flow, or the same one if the edit isn't allowed.
import type { StepKind, VoiceFlowDocument, VoiceFlowExit, VoiceFlowStep } from '../records.ts';

export const changeStep = (
  document: VoiceFlowDocument,
  id: string,
  change: Partial<VoiceFlowStep>,
): VoiceFlowDocument => ({
  ...document,
  nodes: document.nodes.map((step) => (step.id === id ? { ...step, ...change } : step)),
});

/** Connects two steps. `when` is the condition of the new connection. */
export function connectSteps(
  document: VoiceFlowDocument,
  source: string,
  target: string,
  when: string,
): VoiceFlowDocument {
  const from = document.nodes.find(({ id }) => id === source);
  const isKnown = document.nodes.some(({ id }) => id === target);
  if (!from || !isKnown || source === target || from.kind === 'end') return document;
  if (from.exits.some((exit) => exit.target === target)) return document;
  return changeStep(document, source, { exits: [...from.exits, { target, when }] });
}

/** Changes the kind of a step. No connection leaves an end step, and only an action step has an action. */
export const changeKind = (document: VoiceFlowDocument, id: string, kind: StepKind) =>
  changeStep(document, id, {
    kind,
    action: kind === 'action' ? 'save_lead' : '',
    ...(kind === 'end' && { exits: [] }),
  });

export function changeExit(
  document: VoiceFlowDocument,
  { id, exits }: VoiceFlowStep,
  at: number,
  change: Partial<VoiceFlowExit> | undefined,
): VoiceFlowDocument {
  const changed = exits.flatMap((exit, index) =>
    index !== at ? [exit] : change ? [{ ...exit, ...change }] : [],
  );
  return changeStep(document, id, { exits: changed });
}

/** Deletes a step, and every connection that leads to it. */
export const deleteStep = (document: VoiceFlowDocument, id: string): VoiceFlowDocument => ({
  ...document,
  nodes: document.nodes
    .filter((step) => step.id !== id)
    .map((step) =>
      step.exits.some(({ target }) => target === id)
        ? { ...step, exits: step.exits.filter(({ target }) => target !== id) }
        : step,
    ),
});

export function newStep(document: VoiceFlowDocument, title: string, now = Date.now()): VoiceFlowStep {
  return {
    id: `step_${now}`,
    title,
    kind: 'conversation',
    instructions: '',
    required: [],
    action: '',
    success_speech: '',
    exits: [],
    x: 350,
    y: 100 * document.nodes.length,
  };
}
