// The tabs with what a workspace keeps for reuse.
import { clausesView } from './clauses.ts';
import { contactsView } from './contacts.ts';
import { optionListsView } from './option-lists.ts';

export const libraryViews = {
  contacts: contactsView,
  clauses: clausesView,
  option_lists: optionListsView,
};
