import { readdirSync } from 'node:fs';

const tests = new URL('../tests/', import.meta.url);

/** All test files with this ending, each with a name like "chat/replies". */
export function testFiles(ending: string) {
  return readdirSync(tests, { recursive: true, encoding: 'utf8' })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => file.endsWith(ending))
    .sort()
    .map((file) => ({ name: file.slice(0, -ending.length), address: new URL(file, tests).href }));
}
