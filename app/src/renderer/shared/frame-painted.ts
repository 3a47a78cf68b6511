/** Resolves once the current content of the page is on the screen. */
export const framePainted = () =>
  new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
