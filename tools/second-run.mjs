// Repeats journeys that ran out of time, because that is usually due to a busy machine, not to the app. That includes
// pages that never opened. But a wrong value, or an element that never appeared on an open page, is a wrong result and
// isn't tried again.

const outOfTime = [
  /^(Test|Hook) timed out in \d+ms/,
  /^The practice desktop did not start/,
  /^The page \S+ never came/,
  /^(browserType\.connectOverCDP|page\.(goto|reload)): Timeout \d+ms exceeded/,
];

/** If more tests than this ran out of time, none runs again: something is wrong, and each would take another minute. */
const mostLate = 10;

const ranOutOfTime = ({ what }) => outOfTime.some((words) => words.test(what));
const same = (one, other) => one.file === other.file && one.title === other.title;

/**
 * Tests that ran out of time get a second run, by `runAlone(file, titles)`. Their new results replace those in `first`,
 * which come from tools/test-reporter.mjs.
 */
export async function withSecondRun(first, runAlone) {
  const late = first.failures.filter((failure) => failure.file && ranOutOfTime(failure));
  if (late.length > mostLate) return first;
  let { tests, failures } = first;
  let told = [];
  for (const file of new Set(late.map((failure) => failure.file))) {
    const lateHere = late.filter((failure) => failure.file === file);
    const wrong = failures.filter((failure) => !late.includes(failure));
    // A failure without a title is that of a hook around several tests.
    const again = tests
      .filter((test) => test.file === file && !wrong.some((failure) => same(failure, test)))
      .filter((test) => lateHere.some(({ title }) => !title || title === test.title));
    if (!again.length) continue;

    const isAgain = (one) => again.some((test) => same(test, one));
    const titles = again.map(({ title }) => title);
    const second = await runAlone(file, titles);
    const ran = second.tests.filter(isAgain);
    const states = ran.map(({ state }) => state);
    const hasPassed = states.includes('passed') && !second.failures.length;
    const replaced = lateHere.filter((failure) => !failure.title || isAgain(failure));
    const outcome = hasPassed ? 'passed' : 'did not pass';
    told = [
      ...told,
      ...replaced.map(({ where }) => `Ran out of time, and ${outcome} when run alone: ${where}`),
    ];
    if (!hasPassed && !second.failures.length) continue;
    tests = [...tests.filter((test) => !isAgain(test)), ...ran];
    failures = [...failures.filter((failure) => !replaced.includes(failure)), ...second.failures];
  }
  return { tests, failures, told };
}
