/** The app's own pages live here. The name never changes, so what pages store survives a new port. */
export const ownOrigin = 'http://app.zevovozo.localhost';

/** Under which they store "dark", "light" or "system". */
export const themeKey = 'qv.theme';

/** The team canvas lives here, and below its "/api/" the platform's private files. */
export const teamOrigin = 'http://team.zevovozo.localhost';

/** Under which a page of ours shows a private file of a business. */
export const mediaAddress = (business: string, path: string) =>
  `${teamOrigin}/of/${encodeURIComponent(business)}${path}`;

/** The windows whose pages are ours, each a folder below `ownOrigin`. */
export const ownPages = ['main-window', 'launcher', 'approval-sheet', 'control-banner', 'chooser'] as const;
export type OwnPage = (typeof ownPages)[number];

export const ownPageAddress = (page: OwnPage) => `${ownOrigin}/${page}/index.html`;

/** The storage of the browser that agents drive, which no other page uses. */
export const controlPartition = 'control-browser';
