// The map of a business system: what brings people in, where they land, who they are, and what brings them back.
import { prefersStillness } from '../../../shared/prefers-stillness.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, h, repaint, type Child, type ScreenContext } from '../../host/index.ts';
import { copyButton } from '../../kits/account/index.ts';
import type { WorkKind } from '../board/card.ts';
import { kindIcon, sceneOf } from '../board/scenes.ts';
import type { Product } from '../results/products.ts';
import type { SmallViews } from '../results/small-view.ts';
import { plain } from '../text.ts';
import { t } from '../words.ts';
import type { SystemCalls } from './calls.ts';
import { mapWires } from './map-wires.ts';
import { peopleOf } from './people.ts';
import type { PhoneCalls } from './phone-dialog.ts';
import {
  partState,
  STAGES,
  withoutNames,
  writtenNumber,
  shownCustomers,
  type BusinessSystem,
  type PartState,
} from './system.ts';
import type { Systems } from './systems.ts';

interface Parts {
  ctx: ScreenContext;
  systems: Systems;
  systemCalls: SystemCalls;
  phone: PhoneCalls;
  views: SmallViews;
}

interface Events {
  open(product: Product, from: HTMLElement): void;
}

interface NodeLook {
  kind: WorkKind;
  title: string;
  line?: string;
  state?: PartState;
  picture?: HTMLElement | null;
  more?: Child;
  /** Opens large. */
  product?: Product;
  /** What a press does when there is no result to open. */
  go?(): void;
}

const COLUMNS = ['sysBring', 'sysTake', 'sysKeep', 'sysBack'] as const;

export type SystemMap = ReturnType<typeof systemMap>;

/** One map, for as long as the large view shows that system. */
export function systemMap({ ctx, systems, systemCalls, phone, views }: Parts, id: string, { open }: Events) {
  const strip = h('div.core-map-strip');
  const columns = COLUMNS.map((word, at) => {
    const nodes = h('div.core-map-nodes');
    return {
      nodes,
      section: h('section', h('h3', h('small', [at + 1]), ' ', t(word)), nodes),
      whenNew: whenDifferent(),
    };
  });
  const wires = mapWires(ctx.rtl);
  const flow = h(
    'div.core-map-flow',
    wires.node,
    columns.map(({ section }) => section),
  );
  const people = h('section.core-map-people');
  const waiting = h('p.empty', { role: 'status' }, h('span.spinner'), ' ', t('loading_short'));
  const node = h('div.core-map', waiting);
  const [whenStrip, whenPeople] = [whenDifferent(), whenDifferent()];
  const pictures = new Map<string, HTMLElement>();

  const drawWires = () =>
    wires.draw(
      flow,
      columns.map(({ nodes }) => [...nodes.children] as HTMLElement[]),
    );
  const sizes = new ResizeObserver(() => requestAnimationFrame(drawWires));
  sizes.observe(flow);
  ctx.onLeave(() => sizes.disconnect());

  function codeOf(address: string) {
    const place = h('span.core-qr');
    void import('../../../shared/qr-code/index.ts').then(({ qrSvg }) => {
      try {
        place.append(qrSvg(address, 120));
      } catch {
        // too long for a code
      }
    });
    return place;
  }

  function small(product: Product | undefined, kind: WorkKind) {
    if (!product) return sceneOf(kind);
    const known = pictures.get(product.url) ?? views.make(product, kind);
    pictures.set(product.url, known);
    return known;
  }

  function drawNode({ kind, title, line, state = 'done', picture, more, product, go }: NodeLook) {
    const view = picture ? h('div.core-media', picture) : null;
    const text = [
      kindIcon(kind),
      h('span', h('strong', title), line ? h('small', { dir: 'auto' }, line) : null),
    ];
    const press = product ? () => open(product, view ?? made) : go;
    if (view && press) view.onclick = press; // the button below it is for the keyboard
    const made: HTMLElement = h(
      'article.core-node',
      { dataset: { kind, state } },
      view,
      press ? h('button.ghost', { type: 'button', onclick: press }, text) : h('div', text),
      more ? h('div.core-node-more', more) : null,
    );
    return made;
  }

  function paint() {
    const system = systems.of(id);
    if (!system) {
      if (systems.failure()) fill(waiting, systems.failure());
      return;
    }
    if (waiting.isConnected) node.replaceChildren(strip, flow, people);
    const { name, audience, parts, posts, page, mail, whatsapp, phone: agent, customers } = system;
    whenStrip([audience?.title, audience?.lead], () => fill(strip, audience ? drawAudience(system) : null));

    const partFacts = (...kinds: string[]) =>
      parts
        .filter(({ kind }) => kinds.includes(kind))
        .map((part) => [part.kind, part.status, systems.worksOf(part).map(({ url }) => url)]);
    const counts = STAGES.map(
      (stage) => shownCustomers(system).people.filter((one) => one.stage === stage).length,
    );
    const facts = [
      [partFacts('social', 'video', 'image'), posts, name],
      [partFacts('site', 'app'), page.url, name],
      [counts, page.keepsCustomers],
      [partFacts('mail', 'phone'), mail, whatsapp, agent, name],
    ];
    const nodes = [bringing, landing, keeping, bringingBack];
    for (const [at, { nodes: place, whenNew }] of columns.entries())
      whenNew(facts[at], () => {
        repaint(place, () => nodes[at]!(system).map(drawNode));
        requestAnimationFrame(drawWires);
      });

    const fresh = customers.filter((one) => systems.isFresh(one.id)).length;
    const ways = [mail, whatsapp, agent].map(Boolean);
    const now = [shownCustomers(system).shown, systems.person(), systems.chat(), page.url, ways, fresh];
    // a stage that is being chosen must not be drawn anew
    if (!people.querySelector('select:focus'))
      whenPeople(now, () =>
        repaint(people, () =>
          peopleOf({ ctx, systemCalls, systems, phone, code: codeOf, repaint: paint }, system),
        ),
      );
    for (const film of node.querySelectorAll('video')) film.play().catch(() => {});
    ctx.later(450, drawWires);
  }

  function drawAudience(system: BusinessSystem) {
    const { title = '', lead = '' } = system.audience ?? {};
    const made: HTMLElement = h(
      'button',
      { type: 'button', onclick: () => open(ofSystem(system, 'audience'), made) },
      kindIcon('research'),
      h('strong', t('audTitle')),
      h('span', { dir: 'auto' }, lead || title),
    );
    return made;
  }

  const partOf = ({ parts }: BusinessSystem, ...kinds: string[]) =>
    parts.find(({ kind }) => kinds.includes(kind));
  const waitingLine = (state: PartState | undefined) =>
    state === 'working' ? t('sysBuilding') : state === 'failed' ? t('stFailed') : '';

  function bringing(system: BusinessSystem): NodeLook[] {
    const { posts } = system;
    const [social, video, image] = ['social', 'video', 'image'].map((kind) => partOf(system, kind));
    const nodes: NodeLook[] = [];
    if (social || posts.length) {
      const strip = h(
        'div.core-reel',
        posts
          .slice(0, 3)
          .map((post) =>
            post.image
              ? h('img', { alt: '', src: views.source(post.image) })
              : h('p', { dir: 'auto' }, plain(post.caption).slice(0, 80)),
          ),
      );
      nodes.push({
        kind: 'social',
        title: t('sysPosts'),
        line: posts.length ? t('sysReady', { n: posts.length }) : waitingLine(partState(social)),
        state: posts.length ? 'done' : partState(social),
        picture: posts.length ? strip : sceneOf('social'),
        product: posts.length ? ofSystem(system, 'posts') : undefined,
      });
    }
    const made = (part: typeof video, kind: 'video' | 'image', title: string): NodeLook => {
      const product = systems.worksOf(part).find(({ type }) => type === kind);
      const state = product ? 'done' : partState(part);
      return {
        kind,
        title,
        line: product ? '' : waitingLine(state),
        state,
        picture: small(product, kind),
        product,
      };
    };
    if (video) nodes.push(made(video, 'video', t('sysFilm')));
    if (image && !(video && social)) nodes.push(made(image, 'image', t('k_brand')));
    return nodes;
  }

  function landing(system: BusinessSystem): NodeLook[] {
    const { url } = system.page;
    const state = url ? 'done' : (partState(partOf(system, 'site', 'app')) ?? 'working');
    const product: Product | undefined = url ? { url, title: system.name, type: 'page' } : undefined;
    return [
      {
        kind: 'site',
        title: t('sysPage'),
        line: url ? url.replace(/^https?:\/\//, '').replace(/\/$/, '') : waitingLine(state),
        state,
        picture: small(product, 'site'),
        more: url ? [codeOf(url), h('small.muted', t('sysScanShort'))] : null,
        product,
      },
    ];
  }

  function keeping(system: BusinessSystem): NodeLook[] {
    const { people: came } = shownCustomers(system);
    return [
      {
        kind: 'research',
        title: t('sysPeople'),
        line: t('sysPeopleSub'),
        state: system.page.keepsCustomers ? 'done' : 'working',
        more: [
          h('b', [came.length]),
          STAGES.filter((stage) => stage !== 'lost').map((stage) =>
            h('span', [came.filter((one) => one.stage === stage).length], ' ', t(`st_${stage}`)),
          ),
        ],
        go: () => people.scrollIntoView({ behavior: prefersStillness() ? 'instant' : 'smooth' }),
      },
    ];
  }

  function bringingBack(system: BusinessSystem): NodeLook[] {
    const { mail, whatsapp, phone: agent } = system;
    const [mailPart, phonePart] = [partOf(system, 'mail'), partOf(system, 'phone')];
    const building = waitingLine(partState(phonePart));
    const nodes: NodeLook[] = [];
    if (mail || mailPart)
      nodes.push({
        kind: 'mail',
        title: t('sysMail'),
        line: mail ? withoutNames(mail.subject) : waitingLine(partState(mailPart)),
        state: mail ? 'done' : partState(mailPart),
        more: mail && [
          mail.later.slice(0, 4).map((subject) => h('small', { dir: 'auto' }, withoutNames(subject))),
          mail.sent ? h('small', t('sysSent', { n: mail.sent })) : null,
        ],
        product: systems.worksOf(mailPart)[0],
      });
    if (whatsapp || phonePart)
      nodes.push({
        kind: 'whatsapp',
        title: t('sysWa'),
        line: whatsapp
          ? t(whatsapp.isReady ? (whatsapp.number ? 'sysWrite' : 'sysWaFirst') : 'stFailed')
          : building,
        state: whatsapp ? (whatsapp.isReady ? 'done' : 'failed') : partState(phonePart),
        more: whatsapp && [
          whatsapp.number ? number(whatsapp.number) : null,
          whatsapp.sent ? h('small', t('sysSent', { n: whatsapp.sent })) : null,
        ],
      });
    if (agent || phonePart)
      nodes.push({
        kind: 'phone',
        title: agent?.name ? t('sysPhoneName', { name: agent.name }) : t('sysPhone'),
        line: agent ? phoneLine(agent) : building,
        state: agent ? (agent.isReady && agent.mayCall ? 'done' : 'waiting') : partState(phonePart),
        more: agent && phoneActs(agent),
      });
    return nodes;
  }

  const number = (value: string) =>
    h('span.core-number', h('bdi', { dir: 'ltr' }, writtenNumber(value)), copyButton(ctx, value));

  function phoneLine({ isReady, mayCall, answers }: NonNullable<BusinessSystem['phone']>) {
    if (!isReady) return t('numNeeds');
    if (!mayCall) return t('numAllowSub');
    return t(answers ? 'sysDial' : 'sysCallsAll');
  }

  function phoneActs({
    isReady,
    mayCall,
    answers,
    number: own,
    calls,
  }: NonNullable<BusinessSystem['phone']>) {
    const act = (word: 'numAllow' | 'callSomeone' | 'numVerify', step: 'confirm' | 'person' | 'number') =>
      h('button', { type: 'button', dataset: { act: step }, onclick: () => phone.dial(id, step) }, t(word));
    const callMe: HTMLElement = h(
      'button.ghost',
      { type: 'button', dataset: { act: 'call-me' }, onclick: () => phone.callMe(id, callMe) },
      t('sysCallMe'),
    );
    return [
      answers && own ? number(own) : null,
      isReady
        ? [mayCall ? act('callSomeone', 'person') : act('numAllow', 'confirm'), callMe]
        : act('numVerify', 'number'),
      calls ? h('small', t('sysCalls', { n: calls })) : null,
    ];
  }

  return { node, paint, end: () => sizes.disconnect() };
}

/** What the record itself holds, as a result for the large view. */
export function ofSystem(system: BusinessSystem, type: 'posts' | 'call' | 'audience'): Product {
  const { id, name, phone, createdAt } = system;
  const title = {
    posts: t('sysPosts'),
    call: phone?.name ? t('sysPhoneName', { name: phone.name }) : t('sysPhone'),
    audience: t('audTitle'),
  }[type];
  return { url: `${type}:${id}`, title, type, system, by: name, at: createdAt, kind: 'document' };
}
