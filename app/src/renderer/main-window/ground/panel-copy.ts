import type { CopyPlace } from '../../controls/working-copy.ts';
import type { Route } from '../../../shared/platform-path.ts';
import type { WordKey } from '../../words/lookup.ts';
import { businesses } from './businesses/index.ts';
import { state } from './window-state.ts';

/**
 * Where a panel, which is called `title`, keeps the working copy of one record. A form for a new one has no id yet. `path`
 * is where the platform answers the record, as for `copyOf` of a screen.
 */
export const panelCopy = (title: WordKey, kind: string, id = '', path?: Route): CopyPlace => ({
  id: [state.user?.id, businesses.selected, title, kind, id].join('|'),
  ...{ isRecord: !!id, name: title, at: id && path ? { business: businesses.selected, path } : undefined },
});

/** Of something new on a record, such as the next step of a flow. It goes with the record. */
export const panelPartCopy = (
  ...[title, kind, id, part, path]: [title: WordKey, kind: string, id: string, part: string, path?: Route]
): CopyPlace => ({
  ...panelCopy(title, kind, `${id}/${part}`, path),
  isRecord: false,
});
