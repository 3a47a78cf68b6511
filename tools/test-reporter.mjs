// Sends a test run's results to tools/test.mjs: each test's state, and each failure's place and expectation.
import { stripVTControlCharacters } from 'node:util';

export default class {
  onTestRunEnd(modules, unhandledErrors) {
    const result = { tests: [], failures: [] };
    for (const module of modules) {
      const file = module.relativeModuleId;
      const fail = (errors, name, title) =>
        result.failures.push(...errors.map((error) => ({ file, title, ...describe(error, module, name) })));
      fail(module.errors());
      for (const suite of module.children.allSuites()) fail(suite.errors(), suite.fullName);
      for (const test of module.children.allTests()) {
        const { state, errors = [] } = test.result();
        if (state === 'failed') fail(errors, test.fullName, test.fullName);
        result.tests.push({ file, title: test.fullName, state });
      }
    }
    result.failures.push(...unhandledErrors.map((error) => describe(error)));
    process.send(result);
  }
}

function describe({ name, message, diff, stack = '' }, module, title) {
  const file = module?.relativeModuleId ?? 'outside of a test';
  const line = module && stack.split(`${file}:`)[1]?.match(/^\d+/);
  const lines = stripVTControlCharacters(message || name)
    .trim()
    .split('\n');
  // The message shortens a long comparison, so the full difference is added.
  if (diff && /…|Array\(|Object\(/.test(lines[0])) lines.push(...stripVTControlCharacters(diff).split('\n'));
  return {
    where: `${file}${line ? `:${line}` : ''}${title ? `  ${title}` : ''}`,
    what: lines.slice(0, 25).join('\n'),
  };
}
