// A program in place of the input helper, which uses the owner's keyboard and mouse: it gives the answers that the test
// has set, and records the requests.
import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { makeFolder } from './folders.ts';

/**
 * Maps the `op` of a request to its answer, or to null if it gets none. `repeat` sends the answer twice, and `id: null`
 * one without an id.
 */
type HelperAnswers = Record<string, Record<string, unknown> | null>;

export function makePretendHelper() {
  const folder = makeFolder();
  const [script, answers, log] = ['helper.mjs', 'answers.json', 'log'].map((name) => join(folder, name)) as [
    string,
    string,
    string,
  ];
  writeFileSync(
    script,
    `import { appendFileSync, readFileSync } from 'node:fs';
    import { createInterface } from 'node:readline';
    console.log('starting\\n{"ready":true}');
    createInterface(process.stdin).on('line', (line) => {
      appendFileSync(${JSON.stringify(log)}, line + '\\n');
      const { id, op } = JSON.parse(line);
      const answer = JSON.parse(readFileSync(${JSON.stringify(answers)}, 'utf8'))[op];
      if (answer === null) return;
      const { repeat, ...fields } = answer ?? {};
      const said = JSON.stringify({ id, ok: true, ...fields });
      console.log(repeat ? said + '\\n' + said : said);
    });`,
  );
  const give = (next: HelperAnswers) => writeFileSync(answers, JSON.stringify(next));
  give({});
  appendFileSync(log, '');
  return {
    command: { program: process.execPath, args: [script] },
    give,
    /** Each request as it was written. */
    lines: () => (existsSync(log) ? readFileSync(log, 'utf8').split('\n').filter(Boolean) : []),
    asked: () =>
      readFileSync(log, 'utf8')
        .split('\n')
        .filter(Boolean)
        .map((line) => {
          const { id: _, ...request } = JSON.parse(line) as Record<string, unknown>;
          return request;
        }),
  };
}
