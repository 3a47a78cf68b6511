// Files, pictures, videos and sites made by agents, as the platform lists them.
import { serverMs } from '../../shared/platform-time.ts';
import { listIn, type Fields } from '../live-model/records.ts';
import { str } from '../page/text.ts';
import { mediaKind } from './addresses.ts';

export const OUT_KINDS = ['all', 'file', 'image', 'video', 'site'] as const;
/** A kind of deliverable. `video` includes sounds. */
type OutKind = Exclude<(typeof OUT_KINDS)[number], 'all'>;

export interface Deliverable {
  kind: OutKind;
  url: string;
  /** The title; empty if the platform only knows the file's name in its storage. */
  title: string;
  at: number;
  agentId: string;
}

const MOST = 240;

/** The kind of what an agent's tool has made. Undefined if the tool made nothing, but only looked at a web page. */
function outKind({ tool, kind, url }: Fields): OutKind | undefined {
  const made = str(tool);
  if (/^(web|browser|computer)\./.test(made)) return undefined;
  const media = mediaKind(str(url));
  if (media === 'video' || media === 'audio' || /^(video|audio|music)\./.test(made)) return 'video';
  if (kind === 'image' || media === 'image') return 'image';
  return kind === 'site' || kind === 'file' ? kind : undefined;
}

const isStorageName = (title: string) => /^(genimg_)?[\da-f]{10,}(\.[a-z\d]{1,6})?$/i.test(title);

export const readArtifacts = (answer: unknown, askedId: string): Deliverable[] =>
  listIn(answer, 'artifacts').flatMap((row) => {
    const kind = outKind(row);
    const [url, title] = [str(row.url), str(row.title)];
    if (!kind || !url) return [];
    return {
      kind,
      url,
      title: isStorageName(title) ? '' : title,
      at: serverMs(row.ts as string),
      agentId: str(row.producer_agent_id) || askedId,
    };
  });

/** The deliverables, newest first and without duplicate addresses. */
export function merged(all: Deliverable[]): Deliverable[] {
  const known = new Set<string>();
  return all
    .sort((one, other) => other.at - one.at)
    .filter(({ url }) => !known.has(url) && known.add(url))
    .slice(0, MOST);
}
