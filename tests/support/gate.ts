/** Holds a played answer until the test lets it go: `platform.answer(route, { until: late.opened })`. */
export function gate() {
  let open = () => {};
  const opened = new Promise<void>((resolve) => (open = resolve));
  return { opened, open };
}
