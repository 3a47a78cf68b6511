// The content of a business system's map: for each column what was made, how far it is, and what opens at a press.
import type { WorkKind } from '../board/card.ts';
import { ofSystem, type Product } from '../results/products.ts';
import { t } from '../words.ts';
import { partState, withoutNames, type BusinessSystem, type PartState, type SystemPart } from './system.ts';

export const COLUMNS = ['sysBring', 'sysTake', 'sysKeep', 'sysBack'] as const;

export interface MapNode {
  of: 'posts' | 'film' | 'picture' | 'page' | 'people' | 'mail' | 'whatsapp' | 'phone';
  kind: WorkKind;
  title: string;
  line: string;
  state?: PartState;
  /** The result that opens in the large view when the node is pressed. */
  product?: Product;
}

type Works = (part: SystemPart | undefined) => Product[];

/** The nodes of the map, by column. `worksOf` returns the results that a part's agent made. */
export const nodesOf = (
  system: BusinessSystem,
  worksOf: Works,
): Record<(typeof COLUMNS)[number], MapNode[]> => ({
  sysBring: bringing(system, worksOf),
  sysTake: [landing(system)],
  sysKeep: [
    {
      of: 'people',
      kind: 'research',
      title: t('sysPeople'),
      line: t('sysPeopleSub'),
      state: system.page.keepsCustomers ? 'done' : 'working',
    },
  ],
  sysBack: bringingBack(system, worksOf),
});

const partOf = ({ parts }: BusinessSystem, ...kinds: string[]) =>
  parts.find(({ kind }) => kinds.includes(kind));

const waitingLine = (state: PartState | undefined) =>
  state === 'working' ? t('sysBuilding') : state === 'failed' ? t('stFailed') : '';

function bringing(system: BusinessSystem, worksOf: Works): MapNode[] {
  const { posts } = system;
  const [social, video, image] = ['social', 'video', 'image'].map((kind) => partOf(system, kind));
  const nodes: MapNode[] = [];
  if (social || posts.length)
    nodes.push({
      of: 'posts',
      kind: 'social',
      title: t('sysPosts'),
      line: posts.length ? t('sysReady', { n: posts.length }) : waitingLine(partState(social)),
      state: posts.length ? 'done' : partState(social),
      product: posts.length ? ofSystem(system, 'posts') : undefined,
    });
  const made = (
    of: 'film' | 'picture',
    part: SystemPart,
    kind: 'video' | 'image',
    title: string,
  ): MapNode => {
    const product = worksOf(part).find(({ type }) => type === kind);
    const state = product ? 'done' : partState(part);
    return { of, kind, title, line: product ? '' : waitingLine(state), state, product };
  };
  if (video) nodes.push(made('film', video, 'video', t('sysFilm')));
  if (image && !(video && social)) nodes.push(made('picture', image, 'image', t('k_brand')));
  return nodes;
}

function landing(system: BusinessSystem): MapNode {
  const { url } = system.page;
  const state = url ? 'done' : (partState(partOf(system, 'site', 'app')) ?? 'working');
  return {
    of: 'page',
    kind: 'site',
    title: t('sysPage'),
    line: url ? url.replace(/^https?:\/\//, '').replace(/\/$/, '') : waitingLine(state),
    state,
    product: url ? { url, title: system.name, type: 'page' } : undefined,
  };
}

function bringingBack(system: BusinessSystem, worksOf: Works): MapNode[] {
  const { mail, whatsapp, phone } = system;
  const [mailPart, phonePart] = [partOf(system, 'mail'), partOf(system, 'phone')];
  const building = waitingLine(partState(phonePart));
  const nodes: MapNode[] = [];
  if (mail || mailPart)
    nodes.push({
      of: 'mail',
      kind: 'mail',
      title: t('sysMail'),
      line: mail ? withoutNames(mail.subject) : waitingLine(partState(mailPart)),
      state: mail ? 'done' : partState(mailPart),
      product: worksOf(mailPart)[0],
    });
  if (whatsapp || phonePart)
    nodes.push({
      of: 'whatsapp',
      kind: 'whatsapp',
      title: t('sysWa'),
      line: whatsapp ? whatsappLine(whatsapp) : building,
      state: whatsapp ? (whatsapp.isReady ? 'done' : 'failed') : partState(phonePart),
    });
  if (phone || phonePart)
    nodes.push({
      of: 'phone',
      kind: 'phone',
      title: phone?.name ? t('sysPhoneName', { name: phone.name }) : t('sysPhone'),
      line: phone ? phoneLine(phone) : building,
      state: phone ? (phone.isReady && phone.mayCall ? 'done' : 'waiting') : partState(phonePart),
    });
  return nodes;
}

function whatsappLine({ isReady, number }: NonNullable<BusinessSystem['whatsapp']>) {
  if (!isReady) return t('stFailed');
  return t(number ? 'sysWrite' : 'sysWaFirst');
}

function phoneLine({ isReady, mayCall, answers }: NonNullable<BusinessSystem['phone']>) {
  if (!isReady) return t('numNeeds');
  if (!mayCall) return t('numAllowSub');
  return t(answers ? 'sysDial' : 'sysCallsAll');
}
