import type { ChatMessage } from '../../../../shared/records/chat.ts';
import { mediaKind, platformMediaPath, type MediaKind } from '../../../shared/chat-markdown/media-address.ts';

interface NamedMedia {
  kind: MediaKind;
  path: string;
  name: string;
}

const originAndFolder = /^(https:\/\/[^/]+)?\/api\/(uploads|agent-media|agents\/files)\//i;

/** Media in the reply's `metadata`, each file once, without those that the reply's text already shows. */
export function recordedMedia(metadata: ChatMessage['metadata'], shown: Iterable<string>): NamedMedia[] {
  const listed = (list: unknown): unknown[] => (Array.isArray(list) ? list : []);
  const candidates: { url?: unknown; name?: unknown }[] = [
    ...listed(metadata?.media).map((record) => Object(record)),
    ...[...listed(metadata?.images), metadata?.image].map((url) => ({ url })),
  ];
  const taken = new Set(shown);
  return candidates.flatMap(({ url, name }) => {
    if (typeof url !== 'string') return [];
    const path = platformMediaPath(url.replace(originAndFolder, (start) => start.toLowerCase()));
    const kind = mediaKind(path);
    if (!kind || taken.has(path)) return [];
    taken.add(path);
    return { kind, path, name: typeof name === 'string' ? name : '' };
  });
}
