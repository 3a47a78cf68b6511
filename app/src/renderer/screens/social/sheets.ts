// The sheets of the hub's own tasks. One is open at a time, over the screen alone.
import type { OpenDialog } from '../../controls/open-dialog.ts';
import type { Hub, SheetArguments } from './hub.ts';
import { newIdea } from './item-fields/new-idea.ts';

export const sheets: {
  [Name in keyof SheetArguments]: (hub: Hub, argument: SheetArguments[Name]) => OpenDialog;
} = {
  idea: newIdea,
};
