// A script, directions for speaking it, its price, and the last two recordings.
import { isAsShown } from '../../controls/as-shown.ts';
import { keepFields } from '../../controls/kept-fields.ts';
import { isUnderWay } from '../../shared/under-way.ts';
import { isUnanswered } from '../../shared/unanswered.ts';
import { openOrder } from '../host/index.ts';
import { button, download, field, fill, h, textarea, toggle } from '../kits/making/index.ts';
import { formatNumber } from '../../words/figures.ts';
import type { Studio, Voice } from './studio.ts';
import { failureWords, problem, t } from './words.ts';

const MAX_TEXT = 10_000;
const QUOTE_PAUSE_MS = 350;
const MOST_RESULTS = 2;

const TAGS = [
  ['conversational', '[warm, conversational] '],
  ['excited', '[excited] '],
  ['thoughtful', '[thoughtful] '],
  ['slow', '[slow, measured] '],
  ['fast', '[quick, light, playful pace] '],
  ['whisper', '[whispering] '],
] as const;

type Quote =
  { state: 'none' | 'asked' } | { state: 'known'; credits: string } | { state: 'failed'; why: string };

/** Keeps the unfinished script and the chosen voice. `columns` must contain the controls for both. */
export function composer(studio: Studio, columns: HTMLElement) {
  const { ctx } = studio;
  const beginQuote = ctx.newest();
  const results = h('.vo-results');
  let stopQuote = () => {};
  let quote: Quote = { state: 'none' };
  let quotedVoice: string | undefined;
  /** The script as it was before the first tag was added. Tags are marks that tell the voice how to speak. */
  let original: string | undefined;
  /** The script after the last tag was added. If the script differs now, the owner has typed since. */
  let tagged = '';
  const settings = { isOn: false, variation: 50, similarity: 75 };

  const script = textarea({
    rows: 8,
    maxLength: MAX_TEXT,
    placeholder: t('w:voiceStudio.placeholder'),
    oninput: scriptChanged,
  });
  const counter = h('span.ns-faint', { dir: 'ltr' });
  const restore = button(t('w:voiceStudio.restoreScript'), () => {
    script.value = original ?? script.value;
    original = undefined;
    scriptChanged();
  });

  function scriptChanged() {
    counter.textContent = `${formatNumber(script.value.length)} / ${formatNumber(MAX_TEXT)}`;
    restore.hidden = original === undefined || original === script.value;
    askQuote();
  }

  function askQuote() {
    stopQuote();
    const isWanted = beginQuote();
    const voice = studio.speaker();
    const text = script.value;
    quotedVoice = voice?.id;
    quote = { state: voice && text.trim() ? 'asked' : 'none' };
    paintFooter();
    if (!voice || !text.trim()) return;
    stopQuote = ctx.later(QUOTE_PAUSE_MS, async () => {
      const told = await studio.price(voice, text).then(
        (credits): Quote => ({ state: 'known', credits }),
        (failure): Quote => ({ state: 'failed', why: failureWords(failure) }),
      );
      if (!isWanted()) return;
      quote = told;
      paintFooter();
    });
  }

  function insertTag(tag: string) {
    original ??= script.value;
    script.setRangeText(tag, script.selectionStart, script.selectionEnd, 'end');
    tagged = script.value;
    script.focus();
    scriptChanged();
  }

  // directions for speaking the script
  const instructions = textarea({
    rows: 2,
    maxLength: 2000,
    placeholder: t('w:voiceStudio.directionPlaceholder'),
  });
  const proposal = h('div');

  async function prepare() {
    const text = original !== undefined && script.value === tagged ? original : script.value;
    if (!text.trim()) return ctx.host.toast(problem('invalid_text'), 'error');
    try {
      propose(await studio.direct(text, instructions.value));
    } catch (failure) {
      const isSignedOut = Object(failure).status === 401;
      ctx.host.toastFailure(failure, problem(isSignedOut ? 'signin' : 'direction_failed'));
    }
  }
  function propose(text: string) {
    const apply = () => {
      original ??= script.value;
      script.value = tagged = text.slice(0, MAX_TEXT);
      fill(proposal);
      scriptChanged();
    };
    fill(
      proposal,
      h(
        '.ns-card.ns-stack',
        h('p.ns-faint', t('w:voiceStudio.proposal')),
        h('p.vo-passage', { dir: 'auto' }, text),
        h(
          '.ns-row',
          button(t('w:voiceStudio.applyDirection'), apply, { kind: 'plain' }),
          button(t('cancel'), () => fill(proposal)),
        ),
      ),
    );
  }

  function slider(key: 'variation' | 'similarity') {
    const value = h('span', String(settings[key]));
    const control: HTMLInputElement = h('input', {
      type: 'range',
      min: 0,
      max: 100,
      step: 5,
      value: settings[key],
      disabled: true,
      ariaLabel: t(`w:voiceStudio.${key}`),
      oninput() {
        settings[key] = Number(control.value);
        value.textContent = control.value;
      },
    });
    const show = () => (value.textContent = control.value = String(settings[key]));
    const node = h(
      '.ns-stack',
      h('.ns-row', h('span', t(`w:voiceStudio.${key}`)), value),
      control,
      h('p.ns-faint', t(`w:voiceStudio.${key}Hint`)),
    );
    return { control, node, show };
  }
  const sliders = [slider('variation'), slider('similarity')];
  function setOwn(isOn: boolean) {
    settings.isOn = isOn;
    for (const { control } of sliders) control.disabled = !isOn;
  }
  const ownSettings = toggle(false, setOwn, t('w:voiceStudio.customSettings'));

  // the line with the price, and the button that makes the recording
  const line = h('p.ns-faint', { role: 'status' });
  const generate = button(t('w:voiceStudio.generate'), speak, { kind: 'primary', icon: 'play' });

  function paintFooter() {
    const words = {
      none: () => (studio.speaker() ? '' : t('w:voiceStudio.selectVoice')),
      asked: () => t('ck_price_checking'),
      known: () => t('w:voiceStudio.cost', { credits: quote.state === 'known' ? quote.credits : '' }),
      failed: () => (quote.state === 'failed' ? quote.why : ''),
    };
    const isSpeaking = speech.isUnderWay();
    line.textContent = isSpeaking ? t('w:voiceStudio.generating') : words[quote.state]();
    line.classList.toggle('ck-error', quote.state === 'failed' && !isSpeaking);
    // the pressed button stays enabled, so that it keeps the focus
    generate.disabled = isSpeaking ? !isUnderWay(generate) : quote.state !== 'known';
  }

  const speech = openOrder<Spoken>(ctx.host, 'speech', {
    isOnlyHere: true,
    changed: paintFooter,
    done: show,
    failed(failure) {
      const why = isUnanswered(failure) ? t('w:voiceStudio.unknownOutcome') : failureWords(failure);
      ctx.host.toastFailure(failure, why);
    },
  });

  async function speak() {
    const voice = studio.speaker();
    const text = script.value;
    if (!voice || quote.state !== 'known') return;
    const { credits } = quote;
    const isPriced = await isAsShown(line.parentElement!, {
      seen: credits,
      read: () => studio.price(voice, text).catch(() => credits), // the platform checks the price anyway
      show(now) {
        quote = { state: 'known', credits: now };
        paintFooter();
      },
    });
    if (!isPriced) return ctx.host.toast(t('seen_changed'), 'error');
    const isCustom = settings.isOn;
    const own = { stability: 1 - settings.variation / 100, similarity_boost: settings.similarity / 100 };
    await kept.save(async () => {
      let isSpoken = false;
      await speech.place(async () => {
        const { blob, headers } = await studio.speak(voice, text, isCustom ? own : undefined);
        isSpoken = true;
        return { blob, voice, text, isCustom, credits: headers['x-voice-credits'] || credits };
      });
      return isSpoken;
    });
  }

  interface Spoken {
    blob: Blob;
    voice: Voice;
    text: string;
    isCustom: boolean;
    credits: string;
  }

  function show({ blob, voice, text, isCustom, credits }: Spoken) {
    const url = ctx.objectUrl(blob);
    results.prepend(
      h(
        'section.vo-card',
        { dataset: { url } },
        h('h3', t('w:voiceStudio.result'), ' · ', h('bdi', voice.name)),
        h('audio', { src: url, controls: true }),
        h(
          'details',
          h('summary', t('w:voiceStudio.recordingDetails')),
          h('p.vo-passage', { dir: 'auto' }, text),
          h('p.ns-faint', t(isCustom ? 'w:voiceStudio.customSettings' : 'w:voiceStudio.originalSettings')),
        ),
        h(
          '.ns-row',
          button(t('save'), () => download(blob, 'voice.mp3'), {
            kind: 'plain',
            icon: 'file',
          }),
          credits && h('span.ns-faint', t('w:voiceStudio.charged', { credits })),
        ),
        h('p.ns-faint', t('w:voiceStudio.resultHint')),
      ),
    );
    while (results.children.length > MOST_RESULTS) {
      const oldest = results.lastElementChild as HTMLElement;
      URL.revokeObjectURL(oldest.dataset.url ?? '');
      oldest.remove();
    }
  }

  studio.onPaint(() => studio.speaker()?.id !== quotedVoice && askQuote());
  scriptChanged();
  const card = h(
    'section.vo-card',
    { ariaLabel: t('w:voiceStudio.script') },
    field(t('w:voiceStudio.script'), script, t('w:voiceStudio.hint')),
    h('.ns-row.vo-under', restore, counter),
    h('div', h('h4', t('w:voiceStudio.delivery')), h('p.ns-faint', t('w:voiceStudio.deliveryHint'))),
    h(
      '.vo-tags',
      TAGS.map(([word, tag]) =>
        button(t(`w:voiceStudio.${word}`), () => insertTag(tag), { kind: 'plain', small: true }),
      ),
    ),
    h('p.ns-faint', t('w:voiceStudio.tagHint')),
    field(t('w:voiceStudio.optionalDirection'), instructions),
    h('.ns-row', button(t('w:voiceStudio.prepare'), prepare, { kind: 'plain', icon: 'sparkle' })),
    proposal,
    h(
      'details',
      h('summary', t('w:voiceStudio.advancedDelivery')),
      h(
        '.ns-stack.vo-settings',
        h('.ns-row', h('span.ns-grow', t('w:voiceStudio.customSettings')), ownSettings),
        sliders.map(({ node }) => node),
      ),
    ),
    h('.vo-footer', line, generate),
  );
  const kept = keepFields(columns, {
    ...ctx.host.copyOf('speech'),
    fields: {
      ...{ script, instructions },
      voice: {
        get: () => studio.state.chosenByOwner,
        set: (id) => typeof id === 'string' && studio.choose(id),
      },
      settings: {
        get: () => ({ ...settings }),
        set(value) {
          Object.assign(settings, value);
          ownSettings.querySelector('input')!.checked = settings.isOn;
          setOwn(settings.isOn);
          for (const { show } of sliders) show();
        },
      },
    },
  });
  ctx.onLeave(kept.leave);
  return [card, results];
}
