import { h, type ScreenContext } from '../../host/index.ts';
import { accountDeletion } from './account-deletion.ts';
import { dataExport } from './data-export.ts';

export const dataTab = (ctx: ScreenContext): HTMLElement =>
  h('.ns-stack', dataExport(ctx), accountDeletion(ctx));
