// Runs the files of tests/bench one after the other and prints their figures as one table.
import { readdirSync } from 'node:fs';
import type { Figure } from '../tests/bench/figure.ts';

const folder = new URL('../tests/bench/', import.meta.url);

/** With names, only the files so named. Resolves with false when a figure misses its mark. */
export async function runBench(names: string[]): Promise<boolean> {
  const files = readdirSync(folder)
    .filter((file) => file.endsWith('.bench.ts'))
    .filter((file) => !names.length || names.some((name) => file.includes(name)));
  printLine('', 'measured', 'compared with', 'mark');
  let allHold = true;
  for (const file of files) {
    const { measure } = (await import(new URL(file, folder).href)) as { measure(): Promise<Figure[]> };
    console.log(file.replace('.bench.ts', ''));
    for (const figure of await measure()) allHold = printFigure(figure) && allHold;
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
