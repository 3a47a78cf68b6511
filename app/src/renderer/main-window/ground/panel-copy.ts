import type { CopyPlace } from '../../controls/working-copy.ts';
import type { Route } from '../../../shared/platform-path.ts';
import type { WordKey } from '../../words/lookup.ts';
import { businesses } from './businesses/index.ts';
import { state } from './window-state.ts';

/**
 * Where a panel keeps the unsaved changes of one record. A new record has no id yet. Give a `path` if somebody else may
 * delete the record: the changes are then deleted too. The path is the route that returns the record, or the route that
 * lists such records, followed by "#" and the record's id.
 */
export const panelCopy = (title: WordKey, kind: string, id = '', path?: Route): CopyPlace => ({
  id: [state.user?.id, businesses.selected, title, kind, id].join('|'),
  ...{ isRecord: !!id, name: title, at: id && path ? { business: businesses.selected, path } : undefined },
});

/** Where a panel keeps an unsaved new part of a record, such as a flow's next step. Deleted with the record. */
export const panelPartCopy = (
  ...[title, kind, id, part, path]: [title: WordKey, kind: string, id: string, part: string, path?: Route]
): CopyPlace => ({
  ...panelCopy(title, kind, `${id}/${part}`, path),
  isRecord: false,
});
