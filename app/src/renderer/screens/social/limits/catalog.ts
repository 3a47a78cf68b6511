// What each social network accepts, from the platform's catalog. Until the catalog is loaded, everything is allowed.
import { onAccountEnd } from '../../../shared/account.ts';
import { lookupLanguage } from '../../../words/lookup.ts';
import { asList, asNumber, asRecord, asText, listIn } from '../../host/index.ts';
import { networkLabel, pickLanguage, type MediaKind } from '../../kits/social/index.ts';
import { named, t } from '../words.ts';

export const FORMATS = ['post', 'story', 'reel'] as const;
export type Format = (typeof FORMATS)[number];

/** The limits for one kind of file in one format. An empty list and 0 set no limit. */
export interface FileLimits {
  endings: string[];
  maxBytes: number;
  maxSeconds: number;
  minSeconds: number;
  /** The smallest and the largest width divided by the height. */
  ratios: [number, number] | undefined;
}

export interface NetworkLimits {
  id: string;
  label: string;
  /** The kinds of content that each offered format accepts. */
  formats: Partial<Record<Format, string[] | 'every'>>;
  /** Why a format or a kind is refused: a single text in two languages, or a record with a text for each language. */
  refusals: Record<string, unknown>;
  files: Partial<Record<Format, Partial<Record<MediaKind, FileLimits>>>>;
  carouselMax: number;
}

export type Catalog = NetworkLimits[];

function refusalText(told: unknown): string {
  if (typeof told === 'string') return pickLanguage(told);
  const { en, he } = asRecord(told);
  return asText(lookupLanguage() === 'he' ? he : en) || asText(en) || asText(he);
}

function readLimits(entry: unknown): FileLimits {
  const { formats, max_bytes, max_s, min_s, ratios } = asRecord(entry);
  const [least = 0, most = 0, ...more] = asList(ratios).map(asNumber);
  return {
    endings: asList(formats).map((ending) => asText(ending).replace(/^\./, '').toLowerCase()),
    maxBytes: asNumber(max_bytes),
    maxSeconds: asNumber(max_s),
    minSeconds: asNumber(min_s),
    ratios: least && most && !more.length ? [least, most] : undefined,
  };
}

const mapped = <Value>(record: unknown, read: (value: unknown) => Value) =>
  Object.fromEntries(Object.entries(asRecord(record)).map(([name, value]) => [name, read(value)]));

export const readCatalog = (answer: unknown): Catalog =>
  listIn(answer, 'platforms').map((entry) => {
    const network = asRecord(entry);
    const offered = FORMATS.filter((format) => network[format]);
    return {
      id: asText(network.id),
      label: asText(network.label),
      formats: Object.fromEntries(
        offered.map((format) => {
          const { kinds } = asRecord(network[format]);
          return [format, kinds ? asList(kinds).map(asText) : 'every'];
        }),
      ),
      refusals: asRecord(network.blocked),
      files: mapped(network.limits, (ofFormat) => mapped(ofFormat, readLimits)),
      carouselMax: asNumber(network.carousel_max),
    };
  });

let catalog: Promise<Catalog> | undefined;
let isWatched = false;

/** Loads the catalog once. After a failure it returns undefined, and the next call tries again. */
export async function loadLimits(load: () => Promise<unknown>): Promise<Catalog | undefined> {
  if (!isWatched) onAccountEnd(() => void (catalog = undefined));
  isWatched = true;
  const asked = (catalog ??= load().then(readCatalog));
  try {
    return await asked;
  } catch {
    if (catalog === asked) catalog = undefined;
    return undefined;
  }
}

export const limitsOf = (all: Catalog | undefined, network: string) => all?.find(({ id }) => id === network);

export const takes = (kinds: string[] | 'every' | undefined, kind: string) =>
  kinds === 'every' || !!kinds?.includes(kind);

/** Why the network doesn't take this kind of content in this format. Empty if the network takes it. */
export function formatRefusal(
  all: Catalog | undefined,
  network: string,
  format: Format,
  kind: string,
): string {
  const entry = limitsOf(all, network);
  if (!entry || takes(entry.formats[format], kind) || (entry.formats[format] && !kind)) return '';
  const own = refusalText(entry.refusals[entry.formats[format] ? kind : format]);
  const general = { p: networkLabel(network), k: named('kinds', kind), f: named('formats', format) };
  return own || t('sched.blockedGeneric', general);
}

export const firstFormat = (all: Catalog | undefined, network: string, kind: string) =>
  FORMATS.find((format) => !formatRefusal(all, network, format, kind));

/** Whether a network takes this kind of content: never if the catalog lacks the network, always without a catalog. */
export const networkAllows = (all: Catalog | undefined, network: string, kind: string) =>
  !all || (!!limitsOf(all, network) && !!firstFormat(all, network, kind));

const USUAL_CAROUSEL = 20;

export function carouselMax(all: Catalog | undefined, networks: readonly string[]): number {
  const told = networks.map((id) => limitsOf(all, id)?.carouselMax ?? 0).filter((most) => most > 0);
  return told.length ? Math.min(...told) : USUAL_CAROUSEL;
}
