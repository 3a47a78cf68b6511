// Runs the `*.bench.ts` files of all areas one after the other and prints their figures as one table.
import type { Figure } from '../tests/support/figure.ts';
import { testFiles } from './test-files.ts';

/** `names` are parts of file names. If empty, all files are measured. Returns false if a figure misses its target. */
export async function runBench(names: string[]): Promise<boolean> {
  const files = testFiles('.bench.ts').filter(
    (file) => !names.length || names.some((name) => file.name.includes(name)),
  );
  printLine('', 'measured', 'compared with', 'mark');
  let allHold = true;
  for (const file of files) {
    const { measure } = (await import(file.address)) as { measure(): Promise<Figure[]> };
    console.log(file.name);
    try {
      for (const figure of await measure()) allHold = printFigure(figure) && allHold;
    } catch (failure) {
      console.log('  failed, not measured:', failure); // the other files are measured nevertheless
      allHold = false;
    }
  }
  return allHold;
}

function printFigure({ name, unit, value, beside, mark }: Figure): boolean {
  const amount = (number: number) =>
    `${number.toFixed(number < 10 && !Number.isInteger(number) ? 1 : 0)} ${unit}`.trim();
  const holds = 'atMost' in mark ? value <= mark.atMost : value >= mark.atLeast;
  const wanted = 'atMost' in mark ? `≤ ${amount(mark.atMost)}` : `≥ ${amount(mark.atLeast)}`;
  printLine(
    `  ${name}`,
    amount(value),
    beside === undefined ? '' : amount(beside),
    wanted,
    holds ? '' : 'missed',
  );
  return holds;
}

function printLine(name: string, ...cells: string[]) {
  console.log((name.padEnd(86) + cells.map((cell) => cell.padStart(15)).join('')).trimEnd());
}
