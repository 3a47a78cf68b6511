import type { WordKey } from '../../words/lookup.ts';
import { wordTable } from '../host/index.ts';
import { makingWords } from '../kits/making/index.ts';
import english from './words/en.json';

export const words = wordTable(english, (language) => import(`./words/${language}.json`), makingWords);

type Key = Parameters<typeof words.t>[0];

type TextOf<Of> = Of extends `c:${infer Text}` ? Text : never;
/** Texts that the main window has in its own words (`WordKey`), with their keys there. `words/` doesn't repeat them. */
export const ofWindow = {
  Archive: 'archive',
  Back: 'back',
  Cancel: 'cancel',
  Choose: 'choose',
  Close: 'close',
  Contracts: 'contracts_title',
  Copy: 'copy',
  Download: 'download',
  Edit: 'edit',
  Email: 'email',
  'Keep editing': 'unsaved_stay',
  Language: 'language_label',
  'Link copied': 'share_copied',
  'Loading…': 'loading_short',
  'Phone number': 'phone_number',
  Refresh: 'refresh',
  Remove: 'remove',
  Revoke: 'revoke',
  Save: 'save',
  Saved: 'saved',
  Show: 'show',
  Sort: 'side_sort',
  Type: 'type',
} as const satisfies Record<string, WordKey>;

/** Any text in `words/en.json` or `ofWindow`. */
export type ContractText = TextOf<Key> | keyof typeof ofWindow;

/** The key of a text is its English sentence, which is also shown if there is no translation. */
export const t = (sentence: string, values?: Parameters<typeof words.t>[1]) =>
  Object.hasOwn(ofWindow, sentence)
    ? words.t(ofWindow[sentence as keyof typeof ofWindow])
    : words.t(`c:${sentence}` as Key, values).replace(/^c:/, '');
