// The map of a business system (its page, posts and phone agent): what brings people in, where they land, who they are,
// and what brings them back.
import { prefersStillness } from '../../../shared/prefers-stillness.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fill, h, repaint, type Child, type ScreenContext } from '../../host/index.ts';
import { copyButton } from '../../kits/account/index.ts';
import type { WorkKind } from '../board/card.ts';
import { kindIcon, drawingOfWork } from '../board/work-drawings.ts';
import { ofSystem, type Product } from '../results/products.ts';
import type { SmallViews } from '../results/small-view.ts';
import { plain } from '../text.ts';
import { t } from '../words.ts';
import type { SystemCalls } from './calls.ts';
import { COLUMNS, nodesOf, type MapNode } from './map-nodes.ts';
import { mapWires } from './map-wires.ts';
import { peopleOf } from './people.ts';
import type { PhoneCalls } from './phone-dialog.ts';
import { STAGES, withoutNames, writtenNumber, shownCustomers, type BusinessSystem } from './system.ts';
import type { Systems } from './systems.ts';

export interface MapParts {
  ctx: ScreenContext;
  systems: Systems;
  systemCalls: SystemCalls;
  phone: PhoneCalls;
  views: SmallViews;
}

interface Events {
  open(product: Product, from: HTMLElement): void;
}

/** Makes the map of the business system `id`. It is used as long as the large view shows this system. */
export function systemMap(
  { ctx, systems, systemCalls, phone, views }: MapParts,
  id: string,
  { open }: Events,
) {
  const strip = h('div.core-map-strip');
  const columns = COLUMNS.map((word, at) => {
    const nodes = h('div.core-map-nodes');
    return {
      word,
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
        // the address is too long for a QR code
      }
    });
    return place;
  }

  function small(product: Product | undefined, kind: WorkKind) {
    if (!product) return drawingOfWork(kind);
    const known = pictures.get(product.url) ?? views.make(product);
    pictures.set(product.url, known);
    return known;
  }

  function drawNode(node: MapNode, system: BusinessSystem) {
    const { kind, title, line, state = 'done', product } = node;
    const picture = pictureOf(node, system);
    const more = moreOf(node, system);
    const view = picture && h('div.core-media', picture);
    const text = [
      kindIcon(kind),
      h('span', h('strong', { 'data-row-name': '' }, title), line ? h('small', { dir: 'auto' }, line) : null),
    ];
    const toPeople = () => people.scrollIntoView({ behavior: prefersStillness() ? 'instant' : 'smooth' });
    const press = product ? () => open(product, view ?? made) : node.of === 'people' && toPeople;
    if (view && press) view.onclick = press; // the mouse may press the picture too; the keyboard has the button below
    const made: HTMLElement = h(
      'article.core-node',
      { dataset: { kind, state } },
      view,
      press ? h('button.ghost', { type: 'button', onclick: press }, text) : h('div', text),
      more ? h('div.core-node-more', more) : null,
    );
    return made;
  }

  function pictureOf({ of, kind, product }: MapNode, { posts }: BusinessSystem) {
    if (of === 'posts' && posts.length)
      return h(
        'div.core-reel',
        posts
          .slice(0, 3)
          .map(({ image, caption }) =>
            image
              ? h('img', { alt: '', src: views.source(image) })
              : h('p', { dir: 'auto' }, plain(caption).slice(0, 80)),
          ),
      );
    return ['posts', 'film', 'picture', 'page'].includes(of) ? small(product, kind) : null;
  }

  /** Details and buttons below a node. */
  function moreOf({ of }: MapNode, system: BusinessSystem): Child {
    const { page, mail, whatsapp, phone: agent } = system;
    const sent = (n: number) => (n ? h('small', t('sysSent', { n })) : null);
    if (of === 'page' && page.url) return [codeOf(page.url), h('small.muted', t('sysScanShort'))];
    if (of === 'people') return stagesOf(system);
    if (of === 'mail' && mail) {
      const later = mail.later.slice(0, 4);
      return [later.map((subject) => h('small', { dir: 'auto' }, withoutNames(subject))), sent(mail.sent)];
    }
    if (of === 'whatsapp' && whatsapp)
      return [whatsapp.number ? number(whatsapp.number) : null, sent(whatsapp.sent)];
    return of === 'phone' && agent ? phoneActs(agent) : null;
  }

  function stagesOf(system: BusinessSystem) {
    const { people: came } = shownCustomers(system);
    return [
      h('b', [came.length]),
      STAGES.filter((stage) => stage !== 'lost').map((stage) =>
        h('span', [came.filter((one) => one.stage === stage).length], ' ', t(`st_${stage}`)),
      ),
    ];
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
    const facts = {
      sysBring: [partFacts('social', 'video', 'image'), posts, name],
      sysTake: [partFacts('site', 'app'), page.url, name],
      sysKeep: [counts, page.keepsCustomers],
      sysBack: [partFacts('mail', 'phone'), mail, whatsapp, agent, name],
    };
    const all = nodesOf(system, systems.worksOf);
    for (const { word, nodes, whenNew } of columns)
      whenNew(facts[word], () => {
        repaint(nodes, () => all[word].map((one) => drawNode(one, system)));
        requestAnimationFrame(drawWires);
      });

    const fresh = customers.filter((one) => systems.isFresh(one.id)).length;
    const ways = [mail, whatsapp, agent].map(Boolean);
    const now = [shownCustomers(system).shown, systems.person(), systems.chat(), page.url, ways, fresh];
    // while the owner is choosing a customer's stage in the list, the list must not be redrawn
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

  const number = (value: string) =>
    h('span.core-number', h('bdi', { dir: 'ltr' }, writtenNumber(value)), copyButton(ctx, value));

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
