import { button, type Words } from '../shared/element.ts';
import { once } from '../shared/under-way.ts';

/** A button that is busy until its `work` is done, so that a double click sends once. */
export function busyButton(className: string, text: Words, work: () => unknown): HTMLButtonElement {
  const made = button(className, text, () => whileBusy(made, work));
  return made;
}

/** Runs `work` unless the button is at work already. It is marked busy, not disabled, which would drop the focus. */
export async function whileBusy(button: HTMLElement, work: () => unknown): Promise<void> {
  await once(button, async () => {
    button.ariaBusy = 'true';
    try {
      await work();
    } finally {
      button.ariaBusy = null;
    }
  });
}
