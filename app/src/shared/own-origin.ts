/** The origin of the app's own pages. It is a fixed name without a port, so that pages keep their storage. */
export const ownOrigin = 'http://app.zevovozo.localhost';

/** The key under which pages store "dark", "light" or "system". */
export const themeKey = 'qv.theme';

/** The origin of the live team's page. Below "/api/" it also serves the platform's private files. */
export const teamOrigin = 'http://team.zevovozo.localhost';

/** The address at which our pages can show a private file of a business. */
export const mediaAddress = (business: string, path: string) =>
  `${teamOrigin}/of/${encodeURIComponent(business)}${path}`;

/** The app's own pages, each a folder below `ownOrigin`. */
export const ownPages = ['main-window', 'launcher', 'approval-sheet', 'control-banner', 'chooser'] as const;
export type OwnPage = (typeof ownPages)[number];

export const ownPageAddress = (page: OwnPage) => `${ownOrigin}/${page}/index.html`;

/** The browser storage of the window that agents control. No other page uses it. */
export const controlPartition = 'control-browser';
