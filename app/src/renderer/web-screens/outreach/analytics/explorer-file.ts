import type { ExplorerQuery } from './explorer-columns.ts';

export const explorerFileName = ({ view, period: { start, end }, page }: ExplorerQuery) =>
  `marketing-${view}-${start}-${end}-page-${page + 1}.csv`;
