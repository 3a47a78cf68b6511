import { late } from '../../../shared/late.ts';

const pane = late(
  () => import('./changed-files-pane.ts'),
  (it) => it.startChangedFilesPane(),
);

export const openChanges = () => pane.open((it) => it.openChanges());
