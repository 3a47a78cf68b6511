/** Every test value that is typed into a form contains this marker. Requests that contain it are refused. */
export const MARKER = 'QVE2SW';

/** The usual test value, by which the owner can find any that was stored all the same. */
export const FILL_SENTINEL = 'QVE2SW-DO-NOT-USE';
