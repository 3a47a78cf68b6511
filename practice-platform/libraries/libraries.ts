// What all owners see alike: public apps, ideas, tenders. A second owner can't show these empty, so a control does.

/** For `shared(openLibraries)`. */
export function openLibraries() {
  const lists: unknown[][] = [];
  let wereEmptied = false;
  return {
    /** The list to work with: `ready` itself, unless the libraries were emptied before its area was opened. */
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
