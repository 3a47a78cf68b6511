/** The cell to which an arrow key, Home or End leads from the cell `at`. Lines may differ in length. Wraps around. */
export function stepInGrid<Cell>(lines: Cell[][], at: Cell, key: string, rtl: boolean): Cell | undefined {
  const cells = lines.flat();
  const line = lines.findIndex((one) => one.includes(at));
  const column = lines[line]?.indexOf(at);
  if (column === undefined) return undefined;

  if (key === 'Home' || key === 'End') return cells.at(key === 'Home' ? 0 : -1);
  if (key === 'ArrowLeft' || key === 'ArrowRight') {
    const onwards = (key === 'ArrowLeft') === rtl;
    return cells.at((cells.indexOf(at) + (onwards ? 1 : -1)) % cells.length);
  }
  if (key !== 'ArrowDown' && key !== 'ArrowUp') return undefined;
  const next = lines.at((line + (key === 'ArrowDown' ? 1 : -1)) % lines.length);
  return next?.[column] ?? next?.at(-1);
}
