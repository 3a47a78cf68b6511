// What web screens share apart from components (see `kit/index.ts`): texts, requests, timers and listeners, theme.
export { fillPlaceholders } from '../../words/text-templates.ts';
export { useI18n } from './i18n.tsx';
export { useEvery, useWhileShown, useOutdated, useObjectUrl } from './while-shown.ts';
export { platformFetch, unpacked, type PlatformAnswer } from './platform-fetch.ts';
export { useScreen } from './screen.ts';
export type { Speech } from './speech.ts';
export { useWebScreenTheme } from './theme.ts';
export { useLivePoll } from './use-live-poll.ts';
export { useRead, type Read } from './use-read.ts';
