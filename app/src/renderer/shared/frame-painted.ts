/** Resolves once what stands in the page now is on screen. */
export const framePainted = () =>
  new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
