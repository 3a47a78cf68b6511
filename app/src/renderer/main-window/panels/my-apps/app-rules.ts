import type { AppRecord } from '../../../../shared/records/panel.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { appIsPublished } from './published.ts';
import { searchable } from '../../../words/searchable.ts';

type AppFilter = 'all' | 'published' | 'unpublished' | 'owned' | 'favorites';

interface Choices {
  search?: string;
  filter?: AppFilter;
  sort?: string;
  userId?: string;
  lang?: string;
  favorites?: string[];
}

const appIsOwned = (app: AppRecord, userId?: string) =>
  app.access_role === 'owner' || (Boolean(userId) && app.owner_id === userId);

export const changedAt = (app: AppRecord) => app.updated_date || app.updated_at || app.created_date;

export function selectApps(apps: AppRecord[], choices: Choices = {}): AppRecord[] {
  const { search = '', filter = 'all', sort, userId, lang = 'en', favorites = [] } = choices;
  const query = searchable(search).trim();
  const matches = ({ name, id, tagline, description, subdomain, custom_domain }: AppRecord) =>
    [name, id, tagline, description, subdomain, custom_domain].some((text) =>
      searchable(text ?? '').includes(query),
    );
  const keeps: Record<AppFilter, (app: AppRecord) => boolean> = {
    all: () => true,
    published: appIsPublished,
    unpublished: (app) => !appIsPublished(app),
    owned: (app) => appIsOwned(app, userId),
    favorites: ({ id }) => favorites.includes(id),
  };
  const { compare } = new Intl.Collator(lang, { numeric: true });
  return apps
    .filter((app) => matches(app) && keeps[filter](app))
    .sort((one, other) =>
      sort === 'name'
        ? compare(one.name ?? '', other.name ?? '')
        : serverMs(changedAt(other)) - serverMs(changedAt(one)),
    );
}

/** The app's public address; empty if it is only available through a page of the platform. */
export function publicAddress(app: AppRecord, appDomain: string): string {
  if (app.published_url) return app.published_url;
  if (app.custom_domain && app.custom_domain_status === 'active') return `https://${app.custom_domain}`;
  return app.subdomain ? `https://${app.subdomain}.${appDomain}` : '';
}
