/** While a stored data file is played: its newest moment, and when it was read. */
export const replayed = { newest: 0, loadedAt: Date.now() };

/** The page's clock. A data file looks as if it had been recorded just now. */
export const nowRef = () => (replayed.newest ? replayed.newest + Date.now() - replayed.loadedAt : Date.now());
