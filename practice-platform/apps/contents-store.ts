// The contents of all apps. The areas of the practice platform (`areas.ts`) get them by `shared(openAppContents)`.
import type { Contents } from './app-contents.ts';
import type { App } from './app-store.ts';
import { orderAhead, smallApp } from './ready-contents.ts';

export function openAppContents() {
  const all = new Map<App, Contents>();
  return {
    of(app: App): Contents {
      const contents = all.get(app) ?? (app.id === 'app-orders' ? orderAhead() : smallApp(app));
      all.set(app, contents);
      return contents;
    },
    /** Creates empty contents for a new app. */
    begin(app: App): Contents {
      const contents: Contents = { files: new Map(), messages: [], versions: [] };
      all.set(app, contents);
      return contents;
    },
  };
}
