// Decides which controls of a page may be clicked, and in which order: those that may change something come last.
import { isDestructiveLabel, isSignOutLabel } from './safety.ts';

/** The facts about a control on which these rules depend. */
export interface Control {
  label: string;
  kind: string;
  high_stakes: boolean;
  disabled?: boolean;
  inert?: boolean;
  inferred?: boolean;
}

export function mayClick(control: Control, sealed: boolean): { ok: boolean; reason: string } {
  if (control.disabled || control.inert) return { ok: false, reason: 'disabled' };
  if (sealed) return { ok: true, reason: 'sealed' };
  const mayWrite = control.inferred || isDestructive(control) || control.kind === 'submit';
  return mayWrite ? { ok: false, reason: 'needs-seal' } : { ok: true, reason: 'read-only-control' };
}

const isDestructive = ({ high_stakes, label }: Control) => high_stakes || isDestructiveLabel(label);

const PRIORITIES: Record<string, number> = {
  ...{ menu: 0, tab: 0, toggle: 1, postback: 2, button: 2, anchor: 2, action: 3, submit: 4 },
};

const probePriority = (control: Control) =>
  (PRIORITIES[control.kind] ?? 5) + (isDestructive(control) ? 5 : 0);

/**
 * The controls that may be clicked, harmless ones first, and those that may not. Leaves out controls that sign the
 * owner out of the application: `barrier.ts` refuses only requests that write, and some of these controls send none.
 */
export function inTurn<Item extends Control>(controls: Item[], sealed: boolean) {
  const known = controls.filter(({ label }) => !isSignOutLabel(label));
  return {
    tried: known
      .filter((control) => mayClick(control, sealed).ok)
      .sort((one, other) => probePriority(one) - probePriority(other)),
    refused: known.filter((control) => !mayClick(control, sealed).ok),
  };
}
