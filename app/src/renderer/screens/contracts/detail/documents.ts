// The pages of a contract with the values that the sender has filled in, each signer's answers, and files to download.
import { button, h, livePart, type Child } from '../../kits/making/index.ts';
import { plainDate } from '../dates.ts';
import { annotationLayer, pageLoader, type PageView } from '../pages/page-view.ts';
import { styleOf } from '../pages/geometry.ts';
import { muted } from '../parts.ts';
import {
  answers,
  contractFiles,
  shownField,
  signerName,
  signers,
  type AnswerRow,
} from '../contract-facts.ts';
import type { Contract, ContractFile } from '../records.ts';
import type { Shell } from '../shell.ts';
import { t } from '../words.ts';

/** How many pages of a file are shown at first. */
const FIRST = 4;

export function documentsView(shell: Shell, shown: () => Contract) {
  const { viewed } = shell.state;
  const view = viewed.get(shown().id) ?? { chosen: '', pages: FIRST };
  viewed.set(shown().id, view);
  let drawn: PageView[] = [];
  const loader = pageLoader(shell.pictures);

  const viewable = () => {
    const { signed, originals } = contractFiles(shown());
    return [...signed, ...originals].filter((file) => file.pages > 0);
  };
  const current = () => viewable().find(({ id }) => id === view.chosen) ?? viewable()[0];

  function show(file: ContractFile) {
    Object.assign(view, { chosen: file.id, pages: FIRST });
    update();
  }

  function labelOf({ id, name }: ContractFile): string {
    const { signed, originals } = contractFiles(shown());
    const own = (word: string, isAlone: boolean) => (isAlone ? t(word) : `${t(word)}: ${name}`);
    if (signed.some((file) => file.id === id)) return own('Signed document', signed.length === 1);
    if (signed.length) return own('Original document', originals.length === 1);
    return originals.length === 1 ? t('The document') : name;
  }

  const choice = livePart(
    '',
    () => [current()?.id, viewable().map(labelOf)],
    () => {
      if (viewable().length < 2) return null;
      return h(
        '.ct-files-choice',
        viewable().map((file) => {
          const made = button(labelOf(file), () => show(file), { small: true });
          made.ariaPressed = String(file.id === current()?.id);
          return made;
        }),
      );
    },
  );

  const sheets = livePart(
    'ct-pages',
    () => {
      const { spec } = shown();
      return [current(), view.pages, spec.fields, spec.annotations, spec.prefill];
    },
    () => {
      for (const page of drawn) page.forget();
      drawn = [];
      const file = current();
      if (!file) return muted(t('This contract has no pages to show. You can download its files.'));
      const isSigned = file.kind === 'signed';
      drawn = Array.from({ length: Math.min(file.pages, view.pages) }, (_, at) => {
        const page = loader.pageView(file.id, at, `${file.name} · ${t('Page')} ${at + 1}`);
        page.node.tabIndex = -1;
        if (!isSigned)
          page.layer.append(
            ...annotationLayer(shown().spec.annotations, file.id, at, false),
            ...boxes(file.id, at),
          );
        return page;
      });
      const hidden = file.pages - drawn.length;
      return [
        drawn.map(({ node }) => node),
        hidden > 0 &&
          button(
            `${t('Show the remaining pages')} (${hidden})`,
            () => {
              view.pages = file.pages;
              update();
            },
            { kind: 'plain' },
          ),
      ];
    },
  );

  function boxes(document: string, page: number): HTMLElement[] {
    const { fields, prefill = {} } = shown().spec;
    return fields
      .filter((one) => one.document_id === document && one.page === page && shownField(one, prefill))
      .map((one) => {
        const value = prefill[one.id];
        const isFilled = value !== undefined && value !== null && value !== '' && value !== false;
        const text = value === true ? '✓' : isFilled && typeof value !== 'object' ? String(value) : '';
        const tip = one.label + (one.required ? ' *' : '');
        return h(
          '.ct-box',
          { class: `ct-box still ${isFilled ? 'filled' : ''}`, style: styleOf(one), title: () => tip },
          h('span', { dir: 'auto' }, text),
        );
      });
  }

  const side = livePart(
    'ns-stack',
    () => {
      const { spec, status, signatures, documents, artifacts } = shown();
      return [spec, status, signatures, documents, artifacts, current()?.id];
    },
    () => [answerCards(shell, shown()), shown().status === 'draft' && recipientsCard(shown()), filesCard()],
  );

  function filesCard(): Child {
    const { signed, originals, audit, other } = contractFiles(shown());
    const groups: [string, ContractFile[]][] = [
      ['Signed document', signed],
      ['Original document', originals],
      ['Signing certificate and record', audit],
      ['Digital verification file', other],
    ];
    const all = groups.flatMap(([word, files]) => files.map((file) => [word, file] as const));
    if (!all.length) return null;
    const many = viewable().length > 1;
    return h(
      'section.ns-card.ns-stack',
      h('h3', t('Files')),
      all.map(([word, file]) =>
        h(
          '.ct-file',
          h('div', h('b', t(word)), h('.ns-faint', { dir: 'auto' }, file.name)),
          h(
            '.ns-row',
            many &&
              viewable().some(({ id }) => id === file.id) &&
              button(t('Show'), () => show(file), { small: true }),
            button(t('Download'), () => shell.save(shell.api.paths.file(file.id), file.name), {
              small: true,
            }),
          ),
        ),
      ),
    );
  }

  function update() {
    choice.update();
    sheets.update();
    side.update();
  }
  return {
    node: h('.ct-columns', h('.ct-main', choice.node, sheets.node), h('aside.ct-side', side.node)),
    update,
    leave: loader.end,
  };
}

function answerCards({ ctx }: Shell, contract: Contract): Child {
  const people = signers(contract);
  return people.map((recipient) => {
    const { signed, rows } = answers(contract, recipient);
    if (!rows.length) return null;
    const title = t(signed ? 'Details from the form' : 'Details filled in ahead');
    return h(
      'section.ns-card.ns-stack',
      h('h3', title, people.length > 1 && [' · ', h('bdi', signerName(contract, recipient))]),
      h(
        'dl.ct-answers',
        rows.map((row) => [
          h('dt', { dir: 'auto' }, row.label),
          h('dd', { dir: row.ltr ? 'ltr' : 'auto' }, answerOf(row, ctx)),
        ]),
      ),
    );
  });
}

function answerOf({ kind, text, image, label }: AnswerRow, ctx: Shell['ctx']): Child {
  if (kind === 'check') return '✓';
  // the picture of a drawn signature is in the answer itself or on the platform; pictures from elsewhere aren't loaded
  if (kind === 'signature' && (/^data:image\//.test(image) || ctx.ownPath(image)))
    return h('img', { src: ctx.shown(image), alt: label, dataset: { theme: 'light' } });
  return kind === 'date' ? plainDate(text) : text;
}

function recipientsCard(contract: Contract): Child {
  if (!signers(contract).length) return null;
  return h(
    'section.ns-card.ns-stack',
    h('h3', t('Recipients')),
    contract.spec.recipients.map((recipient) =>
      h(
        'div',
        h('b', { dir: 'auto' }, signerName(contract, recipient)),
        recipient.name && recipient.email && h('.ns-faint', { dir: 'auto' }, recipient.email),
        recipient.role === 'cc' && h('.ns-faint', t('Copy on completion')),
      ),
    ),
  );
}
