import { h } from '../../host/index.ts';

/** The first letter of a service, in place of a logo. */
export const providerTile = (provider: string, look: '' | 'big' = '') =>
  h(
    'span.provider-tile',
    { class: look, ariaHidden: 'true' },
    provider
      .replace(/^composio:/, '')
      .slice(0, 1)
      .toUpperCase() || '?',
  );
