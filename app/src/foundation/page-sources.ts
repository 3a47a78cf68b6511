/** Translates places in the minified scripts of pages into source files and lines, for the crash log. */
import { readFileSync } from 'node:fs';
import { SourceMap, type SourceMapping } from 'node:module';
import { join } from 'node:path';

/** Matches a place in a page's script: "file.js:line:column". In a stack, the function's name may come before it. */
const places = /(?:([\w$]+) \()?\w+:\/\/[^/\s]+\/([\w-]+\/[\w.-]+\.js):(\d+):(\d+)/g;

let pagesFolder = '';
const scripts = new Map<string, { lines: string[]; map: SourceMap }>();

export function findPageSourcesIn(folder: string) {
  pagesFolder = folder;
}

/** Replaces each place in `text` that has a source map by its source file and line. */
export function inSourceTerms(text: string): string {
  return text.replace(
    places,
    (place, name: string | undefined, file: string, line: string, column: string) => {
      const script = readScript(file);
      const at = (row: number, offset: number) =>
        (script?.map.findEntry(row, offset) ?? {}) as Partial<SourceMapping> & { name?: string };
      const [row, offset] = [Number(line) - 1, Number(column) - 1];
      const { originalSource, originalLine = 0, originalColumn = 0 } = at(row, offset);
      if (!script || !originalSource) return place;
      const source = `${originalSource.replace(/^(\.\.\/)+/, '')}:${originalLine + 1}:${originalColumn + 1}`;
      if (!name) return source;
      const declared = declarationOf(name, script.lines, row, offset);
      return `${(declared && at(...declared).name) || name} (${source}`;
    },
  );
}

/** The place where the nearest function of this minified name is declared. The names of methods aren't minified. */
function declarationOf(name: string, lines: string[], row: number, offset: number) {
  const word = name.replaceAll('$', '\\$');
  const declarations = new RegExp(
    `(?<=function[ *]+)${word}\\(|(?<![\\w$.])${word}=(?:async ?)?(?:\\(|[\\w$]+=>)`,
    'g',
  );
  for (let above = Math.min(row, lines.length - 1); above >= 0; above--) {
    const before = lines[above]?.slice(0, above === row ? offset : undefined) ?? '';
    const last = [...before.matchAll(declarations)].at(-1);
    if (last) return [above, last.index] as const;
  }
  return undefined;
}

function readScript(file: string) {
  try {
    const read = (name: string) => readFileSync(join(pagesFolder, name), 'utf8');
    if (!scripts.has(file)) {
      scripts.set(file, {
        map: new SourceMap(JSON.parse(read(`${file}.map`))),
        lines: read(file).split('\n'),
      });
    }
  } catch {
    // without a source map, the crash log names the place in the built script
  }
  return scripts.get(file);
}
