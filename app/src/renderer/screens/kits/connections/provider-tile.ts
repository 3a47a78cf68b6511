import { h } from '../../host/index.ts';

/** A tile with the first letter of a service's name, in place of a logo. */
export const providerTile = (provider: string, look: '' | 'big' = '') =>
  h(
    'span.provider-tile',
    { class: look, ariaHidden: 'true' },
    provider
      .replace(/^composio:/, '')
      .slice(0, 1)
      .toUpperCase() || '?',
  );
