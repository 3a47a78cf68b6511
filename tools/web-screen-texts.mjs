// The English texts in the code of web screens (business screens written in React): `say('…')`.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import ts from 'typescript';

const webScreens = join(import.meta.dirname, '..', 'app', 'src', 'renderer', 'web-screens');

/**
 * Returns the texts of each folder with their Hebrew translations. If a folder has an `en.json`, its code uses keys
 * instead of texts. `places` maps each text to the first file that uses it, in the order of the code. `unclear` lists
 * the calls of `say` whose text isn't written out in the call.
 * @returns {{ folder: string, texts: string[], places: Map<string, string>, unclear: string[],
 *   hebrew: Record<string, string> }[]}
 */
export function textsOfFolders(root = webScreens) {
  return readdirSync(root, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => {
      const folder = join(root, name);
      const files = readdirSync(folder, { recursive: true, encoding: 'utf8' });
      const found = files
        .filter((file) => /(?<!\.test)\.tsx?$/.test(file))
        .sort()
        .map((file) => {
          const place = `${name}/${file}`;
          return { place, ...textsIn(readFileSync(join(folder, file), 'utf8'), place) };
        });
      const places = new Map();
      for (const { place, texts } of found)
        for (const text of texts) if (!places.has(text)) places.set(text, place);
      const [hebrewFile, englishFile] = ['he.json', 'en.json'].map((file) => join(folder, 'words', file));
      return {
        folder: name,
        texts: [...places.keys()].sort(),
        places,
        unclear: found.flatMap(({ unclear }) => unclear),
        hebrew:
          existsSync(hebrewFile) && !existsSync(englishFile)
            ? JSON.parse(readFileSync(hebrewFile, 'utf8'))
            : {},
      };
    });
}

/**
 * `unclear` lists the calls of `say` whose text isn't written out in the call.
 * @returns {{ texts: string[], unclear: string[] }}
 */
export function textsIn(code, file) {
  const source = ts.createSourceFile(file, code, ts.ScriptTarget.Latest, true);
  const [texts, unclear] = [[], []];
  function visit(node) {
    if (ts.isCallExpression(node) && /(^|\.)say$/.test(node.expression.getText(source))) {
      const [text] = node.arguments;
      if (text && ts.isStringLiteralLike(text)) texts.push(text.text);
      else unclear.push(`${file}:${source.getLineAndCharacterOfPosition(node.getStart(source)).line + 1}`);
    }
    ts.forEachChild(node, visit);
  }
  visit(source);
  return { texts, unclear };
}
