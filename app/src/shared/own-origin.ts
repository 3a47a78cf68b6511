/** The origin of the app's own pages. Never change it: the browser would lose the pages' stored data. */
export const ownOrigin = 'http://app.zevovozo.localhost';

/** The key under which pages store the theme: "dark", "light" or "system". */
export const themeKey = 'qv.theme';

/** The origin of the live team's page. Requests below its "/api/" go to the platform, with the owner's session. */
export const teamOrigin = 'http://team.zevovozo.localhost';

/** The address under which our pages can show a private file of a business. */
export const mediaAddress = (business: string, path: string) =>
  `${teamOrigin}/of/${encodeURIComponent(business)}${path}`;

/** The app's own pages. Each has a folder below `ownOrigin`. */
export const ownPages = ['main-window', 'launcher', 'approval-sheet', 'control-banner', 'chooser'] as const;
export type OwnPage = (typeof ownPages)[number];

export const ownPageAddress = (page: OwnPage) => `${ownOrigin}/${page}/index.html`;

/** The name of the browser storage for the window that agents control. No other page uses that storage. */
export const controlPartition = 'control-browser';
