// The making screens' questions. Leaving the screen answers them all with null or false: what waited must then do nothing.
import type { Kept } from '../../../controls/kept-fields.ts';
import { h, type Child, type ScreenContext } from '../../host/index.ts';
import { t } from '../../../words/lookup.ts';
import { button, type ButtonKind } from './elements.ts';

export interface DialogAction<Value> {
  label: Child;
  /** A function is called at the click. */
  value: Value | (() => Value);
  kind?: ButtonKind;
}

export function makingDialogs(host: ScreenContext) {
  /**
   * Answers the value of the action that closed it; null when it was closed any other way. What `keeps` names is given up
   * with it: who sends the answer puts it back where that fails.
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
    /** True only by the confirming button, which is a dangerous one unless told otherwise. */
    confirmDo: (title: string, text: string, okLabel: string, kind: 'danger' | 'primary' = 'danger') =>
      host.confirm(h('p.muted.ck-lines', text), { title, ok: okLabel, danger: kind === 'danger' }),
    /** The line without the blanks around it, perhaps empty; null when the owner cancelled. */
    promptText: async (title: string, value = '', label?: string) =>
      (await host.ask({ title, value, message: label }))?.trim() ?? null,
  };
}
