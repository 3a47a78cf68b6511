/** Runs `work` unless the button is at work already. It is marked busy, not disabled, which would drop the focus. */
export async function whileBusy(button: HTMLElement, work: () => unknown): Promise<void> {
  if (button.ariaBusy === 'true') return;
  button.ariaBusy = 'true';
  try {
    await work();
  } finally {
    button.ariaBusy = null;
  }
}
