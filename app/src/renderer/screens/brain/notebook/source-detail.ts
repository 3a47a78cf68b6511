// One source of a notebook, such as a file: its state, summary and text, with buttons to rename it, process it again,
// mask private text or delete it.
import { endCopies } from '../../../controls/working-copy.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { button } from '../../../shared/element.ts';
import { md } from '../../../shared/screen-markdown/md.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { formatNumber, joined } from '../../../words/figures.ts';
import { fill, h } from '../../host/index.ts';
import type { Brain } from '../brain.ts';
import { openMasking } from '../governance/masking.ts';
import type { Source } from '../routes/index.ts';
import { t } from '../words.ts';
import type { OpenNotebook } from './open-notebook.ts';
import { costText, isReady, isWorkedOn, sizeText, sourceName, statusBadge } from './source-facts.ts';

export function sourceDetail(brain: Brain, book: OpenNotebook, first: Source, close: () => void) {
  const { ctx, routes, administrator, attempt } = brain;
  let source = first;
  const head = h('.ns-stack');
  const about = h('.ns-stack');
  const text = h('textarea.brain-text', {
    readOnly: true,
    rows: 14,
    dir: 'auto',
    ariaLabel: t('source_text'),
  });
  const textPart = h('section', h('h4', t('source_text')), text);
  const begin = book.life.newest();
  const ifHeadDiffers = whenDifferent();
  const ifAboutDiffers = whenDifferent();
  const ifTextDiffers = whenDifferent();

  const change = (act: () => Promise<unknown>) =>
    attempt(async () => {
      await act();
      await book.reload();
    });

  async function rename() {
    const nameOf = (one: Source) => one.display_name || one.filename;
    async function latest() {
      const now = (await routes.readSources(book.id)).find(({ id }) => id === source.id);
      return now && nameOf(now);
    }
    const question = {
      title: t('rename'),
      placeholder: t('source_name'),
      value: nameOf(source),
      keeps: { ...ctx.copyOf('source name', source.id), at: routes.sourceAt(book.id, source.id) },
      latest,
      send: (name: string) => change(() => routes.renameSource(book.id, source.id, name.trim())),
    };
    await attempt(() => ctx.ask(question));
  }

  const restart = () =>
    change(async () => {
      const isRestarted = await routes.restartSource(book.id, source.id);
      ctx.toast(t(isRestarted ? 'restarted' : 'already_ready'), 'ok');
    });

  async function remove() {
    const question = t('confirm_delete_source', { name: sourceName(source) });
    if (!(await ctx.confirm(question, { ok: t('delete'), danger: true }))) return;
    await change(async () => {
      await routes.deleteSource(source.id);
      endCopies(ctx.copyOf('source name', source.id));
      close();
    });
  }

  function paintHead() {
    const { upload_source_missing: isGone, error } = source;
    const canRestart = (isWorkedOn(source) || source.status === 'failed') && !isGone;
    const minutes = Math.round(source.transcription_duration_seconds / 60);
    fill(
      head,
      h('.ns-row', h('h3.ns-grow', { dir: 'auto' }, sourceName(source)), statusBadge(source)),
      error && h('p.write-why', { role: 'alert' }, error),
      isGone && h('p.write-why', t('source_missing')),
      h(
        'p.ns-faint',
        joined(
          source.filename,
          sizeText(source.size_bytes),
          source.text_source,
          source.source_text_chars > 0 && t('n_chars', { n: formatNumber(source.source_text_chars) }),
          source.transcription_duration_seconds > 0 && t('minutes_audio', { n: minutes }),
          administrator.is && costText(source.transcription_cost_usd),
        ),
      ),
      h(
        '.ns-row',
        button('', t('rename'), rename),
        canRestart && busyButton('', t('request_retry'), restart),
        isReady(source) && button('', t('redact'), () => openMasking(brain, book, [source])),
        button('danger', t('delete'), remove),
        button('ghost', t('add_sources'), close),
      ),
    );
  }

  function paintAbout() {
    const { summary, faq, isFaqText } = source;
    fill(
      about,
      summary && h('section', h('h4', t('summary')), md(summary)),
      faq && h('section', h('h4', t('faq')), isFaqText ? md(faq) : h('pre.ns-code', { dir: 'ltr' }, faq)),
    );
  }

  async function readText() {
    const isWanted = begin();
    textPart.hidden = !isReady(source) && !source.source_text_preview;
    if (!text.value) text.value = source.source_text_preview;
    if (!isReady(source)) return;
    const whole = await routes.readText(source.id).catch(() => ''); // if this fails, the preview stays
    if (!isWanted() || !whole || whole === text.value) return;
    const { scrollTop } = text;
    text.value = whole;
    text.setSelectionRange(0, 0); // or keyboard users would begin at the end of the text
    text.scrollTop = scrollTop;
  }

  function update(newer: Source) {
    source = newer;
    const { summary, faq, source_text_preview, source_text_chars, status, ...facts } = newer;
    ifHeadDiffers({ ...facts, source_text_chars, status, showsCosts: administrator.is }, paintHead);
    ifAboutDiffers({ summary, faq }, paintAbout);
    // texts have no version number, but these fields change whenever the text does
    ifTextDiffers({ summary, faq, source_text_preview, source_text_chars, status }, readText);
  }

  update(first);
  return {
    node: h('.ns-card.ns-stack', head, about, textPart),
    update,
  };
}
