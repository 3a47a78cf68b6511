import { button, type Words } from '../shared/element.ts';
import { once } from '../shared/under-way.ts';

/** A button that is busy until `work` is done, so that a double click doesn't run it twice. */
export function busyButton(className: string, text: Words, work: () => unknown): HTMLButtonElement {
  const made = button(className, text, () => whileBusy(made, work));
  return made;
}

/** Runs `work` unless the button is busy already. The button isn't disabled, or it would lose the focus. */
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
