/** Pixels that the board needs around its tiles. */
const AROUND = { width: 56, height: 176 };
const GAP = 24;
const FOOT = 54;
const SHAPE = 1.6;
const MOST_COLUMNS = 6;
const LEAST_WIDTH = 210;
const SCROLLING_WIDTH = 230;
const MOST_WIDTH = 560;

/** The columns that give the largest tiles without scrolling. If those would be too small, the board has to scroll. */
export function gridFor(tiles: number, stageWidth: number, stageHeight: number) {
  const [width, height] = [stageWidth - AROUND.width, stageHeight - AROUND.height];
  const across = (columns: number) => (width - (columns - 1) * GAP) / columns;
  let best = { columns: 1, width: 0 };
  for (let columns = 1; columns <= Math.min(tiles, MOST_COLUMNS); columns++) {
    const rows = Math.ceil(tiles / columns);
    const fitting = Math.min(across(columns), ((height - (rows - 1) * GAP) / rows - FOOT) * SHAPE);
    if (fitting > best.width) best = { columns, width: fitting };
  }
  if (best.width < LEAST_WIDTH) {
    const columns = Math.min(tiles, Math.max(1, Math.floor((width + GAP) / (SCROLLING_WIDTH + GAP))));
    best = { columns, width: across(columns) };
  }
  return { columns: best.columns, width: Math.min(MOST_WIDTH, Math.floor(best.width)) };
}
