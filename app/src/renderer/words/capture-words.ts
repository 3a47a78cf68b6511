// The words of a capture, for the panel in the main window and for the bar above the captured application.
import english from './capture/en.json';
import { wordTable } from './word-table.ts';

export const words = wordTable(english, (language) => import(`./capture/${language}.json`));
export const { t } = words;
export type CaptureWord = Parameters<typeof t>[0];
