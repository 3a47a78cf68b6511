// The filters and sort orders of the list of contracts.

/** How many contracts the platform sends at a time. If an answer has that many, there may be more. */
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
