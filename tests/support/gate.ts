import type { PracticeApp } from './practice-app.ts';

/** Delays an answer of the practice platform until `open` is called: `platform.answer(route, { until: opened })`. */
export function gate() {
  let open = () => {};
  const opened = new Promise<void>((resolve) => (open = resolve));
  return { opened, open };
}

/** The next request to this route waits until the returned function is called. */
export function holdNext({ platform }: Pick<PracticeApp, 'platform'>, route: string) {
  const { opened, open } = gate();
  platform.answer(route, { until: opened, times: 1 });
  return open;
}
