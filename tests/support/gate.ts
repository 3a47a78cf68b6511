import type { PracticeApp } from './practice-app.ts';

/** Delays an answer of the practice platform until `open` is called: `platform.answer(route, { until: opened })`. */
export function gate() {
  let open = () => {};
  const opened = new Promise<void>((resolve) => (open = resolve));
  return { opened, open };
}

type Answer = Parameters<PracticeApp['platform']['answer']>[1];

/**
 * The next request to this route waits until the returned function is called, and then gets the ordinary answer or
 * `answer`. Better than a delay, during which a busy machine may not get as far as the test wants.
 */
export function holdNext({ platform }: Pick<PracticeApp, 'platform'>, route: string, answer?: Answer) {
  const { opened, open } = gate();
  platform.answer(route, { times: 1, ...answer, until: opened });
  return open;
}
