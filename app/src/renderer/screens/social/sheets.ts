// The dialogs of the social hub (its sheets) by their names. A sheet covers this screen alone, not the window.
import type { OpenDialog } from '../../controls/open-dialog.ts';
import { accountsSheet } from './accounts/accounts.ts';
import type { Hub, SheetArguments } from './hub.ts';
import { newIdea } from './item-fields/new-idea.ts';
import { postSheet } from './post/post-details.ts';
import { scheduleSheet } from './schedule/schedule.ts';
import { seriesSheet } from './series/series.ts';
import { settingsSheet } from './settings/settings.ts';

export const sheets: {
  [Name in keyof SheetArguments]: (hub: Hub, argument: SheetArguments[Name]) => OpenDialog;
} = {
  idea: newIdea,
  schedule: scheduleSheet,
  post: postSheet,
  series: seriesSheet,
  accounts: accountsSheet,
  settings: settingsSheet,
};
