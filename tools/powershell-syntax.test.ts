// PowerShell isn't installed where tests run, so its scripts are only parsed. The test finds all `.ps1` files. Scripts
// that are texts in the code must be added to the list below.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { Language, Parser } from 'web-tree-sitter';
import { SYSTEM_MESSAGE_SCRIPT } from '../app/src/foundation/system-message.ts';
import { AFTER_EXIT_SCRIPT, SIGNATURE_SCRIPT } from '../app/src/updates/installer-on-windows.ts';
import { root } from './run.mjs';

await Parser.init();
const grammar = join(root, 'node_modules', 'tree-sitter-powershell', 'tree-sitter-powershell.wasm');
const parser = new Parser().setLanguage(await Language.load(grammar));

/** The places that the parser can't read, each with its line number and the text there. */
function faultsOf(script: string): string[] {
  const faults: string[] = [];
  const visit = (node: import('web-tree-sitter').Node) => {
    if (node.isError || node.isMissing)
      faults.push(`line ${node.startPosition.row + 1}: ${node.text.slice(0, 80)}`);
    else if (node.hasError) node.children.forEach((child) => child && visit(child));
  };
  const { rootNode } = parser.parse(`${script}\n`)!;
  visit(rootNode);
  return rootNode.hasError && !faults.length ? ['something is missing'] : faults;
}

const files = readdirSync(join(root, 'app'), { recursive: true, encoding: 'utf8' })
  .filter((name) => name.endsWith('.ps1'))
  .map((name) => [name, readFileSync(join(root, 'app', name), 'utf8')] as const);

test.each([...files, ...Object.entries({ SIGNATURE_SCRIPT, AFTER_EXIT_SCRIPT, SYSTEM_MESSAGE_SCRIPT })])(
  '%s is PowerShell',
  (_name, script) => {
    expect(faultsOf(script)).toEqual([]);
  },
);

test('the grammar finds a missing brace or quote', () => {
  expect(files).not.toEqual([]);
  for (const broken of ['if ($a) { exit', `Write-Output 'open`]) expect(faultsOf(broken)).not.toEqual([]);
});
