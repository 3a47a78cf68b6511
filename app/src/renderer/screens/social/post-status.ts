// The badge of a post's status. The calendar colors its posts in `calendar.css`.
import { badge } from '../host/index.ts';
import { named } from './words.ts';

const tones = { published: 'ok', failed: 'bad', publishing: 'accent' } as const;

export const postStatusBadge = (status: string) =>
  badge(named('post.status', status), tones[status as keyof typeof tones] ?? '');
