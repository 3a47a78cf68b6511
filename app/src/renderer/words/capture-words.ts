// The texts for capturing another application's screens in order to rebuild it. Used by the panel in the main window
// and by the bar above that application.
import english from './capture/en.json';
import { wordTable } from './word-table.ts';

export const words = wordTable(english, (language) => import(`./capture/${language}.json`));
export const { t } = words;
export type CaptureWord = Parameters<typeof t>[0];
