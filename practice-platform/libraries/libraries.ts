// Lists that are the same for all owners: public apps, ideas, tenders. Only a test can empty them.

/** Areas call `shared(openLibraries)`, so that a test can empty all of their lists at once. */
export function openLibraries() {
  const lists: unknown[][] = [];
  let wereEmptied = false;
  return {
    /** Returns the list to work with. That is `ready`, unless the libraries were emptied before the area was opened. */
    library<Entry>(ready: Entry[]): Entry[] {
      const list = wereEmptied ? [] : ready;
      lists.push(list);
      return list;
    },
    empty() {
      wereEmptied = true;
      for (const list of lists) list.length = 0;
    },
  };
}
