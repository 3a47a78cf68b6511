// Questions to the owner in the studios. Leaving the screen answers them with null or false: the caller then stops.
import type { Kept } from '../../../controls/kept-fields.ts';
import { h, type Child, type ScreenContext } from '../../host/index.ts';
import { t } from '../../../words/lookup.ts';
import { button, type ButtonKind } from './elements.ts';

interface DialogAction<Value> {
  label: Child;
  /** What `dialog` resolves to if this button is pressed. A function is called when the button is pressed. */
  value: Value | (() => Value);
  kind?: ButtonKind;
}

export function makingDialogs(host: ScreenContext) {
  /**
   * Resolves to the pressed button's value, or null. Closing the dialog also deletes the stored input of its fields
   * (`keeps`): if sending the input fails, the caller has to store it again.
   */
  async function dialog<Value = null>(
    title: Child,
    body: Child,
    actions: DialogAction<Value>[] = [],
    keeps?: Kept,
  ): Promise<Value | null> {
    let answer: Value | null = null;
    const close = { label: t('close'), value: null, kind: 'primary' as const };
    const buttons = (actions.length ? actions : [close]).map(({ label, value, kind }) =>
      button(
        label,
        () => {
          answer = (typeof value === 'function' ? (value as () => Value)() : value) as Value | null;
          opened.close();
        },
        { kind: kind ?? 'plain' },
      ),
    );
    const opened = host.dialog({ title, body, actions: buttons, keeps });
    await opened.closed;
    return host.signal.aborted ? null : answer;
  }

  return {
    dialog,
    /** Resolves to true only if the owner has pressed the confirming button, which is red by default. */
    confirmDo: (title: string, text: string, okLabel: string, kind: 'danger' | 'primary' = 'danger') =>
      host.confirm(h('p.muted.ck-lines', text), { title, ok: okLabel, danger: kind === 'danger' }),
  };
}
