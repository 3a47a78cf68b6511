// The texts for capturing an application, used by the panel in the main window and the bar above the application.
import english from './capture/en.json';
import { wordTable } from './word-table.ts';

export const words = wordTable(english, (language) => import(`./capture/${language}.json`));
export const { t } = words;
export type CaptureWord = Parameters<typeof t>[0];
