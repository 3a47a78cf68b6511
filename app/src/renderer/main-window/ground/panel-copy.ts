import type { CopyPlace } from '../../controls/working-copy.ts';
import type { WordKey } from '../../words/lookup.ts';
import { businesses } from './businesses/index.ts';
import { state } from './window-state.ts';

/** Where a panel, which is called `title`, keeps the working copy of one record. A form for a new one has no id yet. */
export const panelCopy = (title: WordKey, kind: string, id = ''): CopyPlace => ({
  id: [state.user?.id, businesses.selected, title, kind, id].join('|'),
  ...{ isRecord: !!id, name: title },
});

/** Of something new on a record, such as the next step of a flow. It goes with the record. */
export const panelPartCopy = (title: WordKey, kind: string, id: string, part: string): CopyPlace => ({
  ...panelCopy(title, kind, `${id}/${part}`),
  isRecord: false,
});
