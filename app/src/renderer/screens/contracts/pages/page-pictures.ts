// The pictures of pages, each asked for once. They are kept while the screen is open, and nowhere else.

export type Pictures = ReturnType<typeof openPictures>;

/** `load` gives an empty text for whatever went wrong. */
export function openPictures(load: (file: string, page: number) => Promise<string>) {
  const asked = new Map<string, Promise<string>>();

  async function loaded(file: string, page: number) {
    const picture = await load(file, page);
    if (!picture) throw new Error('page_not_shown');
    return picture;
  }

  /** One that failed is asked for again the next time. */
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
