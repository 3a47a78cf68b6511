/** An id as one segment of a platform path. "." and ".." would climb out of the route they stand in. */
export function segment(id: string): string {
  const encoded = encodeURIComponent(id);
  if (encoded === '.' || encoded === '..') throw new Error('not an id');
  return encoded;
}
