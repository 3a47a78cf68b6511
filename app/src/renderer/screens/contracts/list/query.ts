// What the list can be narrowed and sorted by.

/** Contracts in one answer; a full one means that more may follow. */
export const PAGE = 100;

export type Filters = Record<
  'folder' | 'tag' | 'attention' | 'sort' | 'created_from' | 'created_to' | 'completed_from' | 'completed_to',
  string
>;

export const EMPTY_FILTERS: Readonly<Filters> = {
  folder: '',
  tag: '',
  attention: '',
  sort: 'newest',
  created_from: '',
  created_to: '',
  completed_from: '',
  completed_to: '',
};

export const isFiltered = (filters: Filters) =>
  Object.entries(filters).some(([key, value]) => value !== (key === 'sort' ? 'newest' : ''));
