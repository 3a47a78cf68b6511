// The pictures of pages. Each is requested once, and kept in memory while the screen is open.

export type Pictures = ReturnType<typeof openPictures>;

/** `load` returns an empty text if anything went wrong. */
export function openPictures(load: (file: string, page: number) => Promise<string>) {
  const asked = new Map<string, Promise<string>>();

  async function loaded(file: string, page: number) {
    const picture = await load(file, page);
    if (!picture) throw new Error('page_not_shown');
    return picture;
  }

  /** Returns the picture of a page. A picture that failed to load is requested again at the next call. */
  return function pictureOf(file: string, page: number): Promise<string> {
    const key = `${file} ${page}`;
    const known = asked.get(key);
    if (known) return known;
    const picture = loaded(file, page);
    asked.set(key, picture);
    picture.catch(() => asked.delete(key));
    return picture;
  };
}
