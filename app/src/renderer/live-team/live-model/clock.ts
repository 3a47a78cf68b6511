/**
 * If the page shows a data file in place of the platform: the newest time in the file, and when the file was loaded.
 */
export const replayed = { newest: 0, loadedAt: Date.now() };

/** The current time. Times in a data file appear as if recorded just now. */
export const nowRef = () => (replayed.newest ? replayed.newest + Date.now() - replayed.loadedAt : Date.now());
