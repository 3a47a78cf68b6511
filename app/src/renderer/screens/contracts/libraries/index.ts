// The tabs with what a workspace uses again and again: contacts, clauses and option lists.
import { clausesView } from './clauses.ts';
import { contactsView } from './contacts.ts';
import { optionListsView } from './option-lists.ts';

export const libraryViews = {
  contacts: contactsView,
  clauses: clausesView,
  option_lists: optionListsView,
};
