// The styles that the platform offers for new apps, in addition to those that are built into Zevovozo Desktop.

interface Style {
  id: string;
  name?: string;
  category_id?: string;
  description?: string;
  default_palette?: unknown;
  emoji?: string;
  version?: number;
}

/** Each style has some flaw that the app has to tolerate. */
export const readyStyles = (): Style[] => [
  {
    id: 'ws_harvest_table',
    name: 'Harvest Table',
    category_id: 'website',
    description:
      'DESIGN STYLE: Harvest Table\nPURPOSE: Harvest Table - A warm page for a farm, a bakery or a market stall.\n- LAYOUT: wide',
    default_palette: JSON.stringify({
      primary: '#A4551E',
      secondary: '#5F7A3A',
      bg: '#FBF6EC',
      text: '#2B2118',
    }),
    emoji: '🌾',
  },
  {
    id: 'lp_neo_brutal',
    name: 'ברוטליזם חדש',
    category_id: 'landing',
    description: 'Thick lines, loud blocks and one clear offer.',
    default_palette: { primary: 'tomato', secondary: '#FFD400', bg: '#FFFFFF', text: '#111111' },
  },
  {
    id: 'sp_paper_menu',
    name: 'Paper Menu',
    category_id: 'print_ready',
    description: 'A menu that reads well on paper too.',
    default_palette: { primary: '#7A1F2B', secondary: '#C9A227', bg: '#FFFDF7', text: '#1D1A16' },
  },
  { id: 'ws_quiet_editorial', version: 2 },
];

const categories = ['website', 'landing', 'system', 'webapp', 'game', 'sales'];

export const liveStyles = (count: number): Style[] =>
  Array.from({ length: count }, (_, at) => ({
    id: `ws_season_${at + 1}`,
    name: `Season ${at + 1}`,
    category_id: categories[at % categories.length],
    description: `A look for the ${at % 2 ? 'warm' : 'cold'} days, number ${at + 1}.`,
    default_palette: { primary: '#0F766E', secondary: '#B45309', bg: '#FAFAF7', text: '#1C1C1A' },
  }));
