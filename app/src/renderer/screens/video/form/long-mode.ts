// The settings of a long video, joined from clips of 15 seconds, made from one story or written one by one.
import { field, h, input, toggle } from '../../kits/making/index.ts';
import { livePart } from '../../kits/making/live-part.ts';
import {
  clipCount,
  clipRange,
  MAX_SEGMENTS,
  modelOf,
  seconds,
  SEGMENT_MAX,
  STORY_MAX,
  writtenClips,
} from '../rules.ts';
import type { Studio } from '../studio.ts';
import { t } from '../words.ts';
import { chip, chips } from './choices.ts';
import { countedBox } from './texts.ts';

export function longMode(studio: Studio) {
  const { state } = studio;

  const story = countedBox(
    {
      rows: 8,
      maxLength: STORY_MAX,
      placeholder: t('w:videoStudio.long.storyPlaceholder'),
      ariaLabel: t('w:videoStudio.long.fullStory'),
    },
    (text) => {
      state.texts.story = text;
      studio.paint();
    },
  );
  const clips = Array.from({ length: MAX_SEGMENTS }, (_, at) => {
    const { index } = clipRange(at);
    const written = countedBox(
      {
        rows: 4,
        maxLength: SEGMENT_MAX,
        placeholder: t('w:videoStudio.long.clipPlaceholder', { index }),
        ariaLabel: t('w:videoStudio.long.clipRange', clipRange(at)),
      },
      (text) => {
        state.texts.clips[at] = text;
        studio.paint();
      },
    );
    return {
      ...written,
      row: h('.ns-stack', h('h4', t('w:videoStudio.long.clipRange', clipRange(at))), written.node),
    };
  });
  const voice = input({
    maxLength: 500,
    placeholder: t('w:videoStudio.long.speechPlaceholder'),
    oninput: () => void (state.texts.voiceStyle = voice.value),
  });

  const isOffered = () => modelOf(state.meta, state.choices).provider !== 'heygen';
  const head = livePart(
    '',
    () => [isOffered(), state.choices.isLong],
    () =>
      isOffered() &&
      h(
        '.ns-row',
        h(
          '.ns-grow',
          h('h4', t('w:videoStudio.long.label')),
          h('p.ns-faint', t('w:videoStudio.long.stitchedHint')),
        ),
        toggle(
          state.choices.isLong,
          (isLong) => {
            state.choices.isLong = isLong;
            studio.askQuote();
            studio.paint();
          },
          t('w:videoStudio.long.label'),
        ),
      ),
  );
  const length = livePart(
    'ns-stack',
    () => [state.choices.longDuration, state.meta.longMost, state.meta.longStep],
    () => {
      const { longMost, longStep } = state.meta;
      const shots = (duration: number) =>
        t('w:videoStudio.long.shots', {
          duration: seconds(duration),
          count: clipCount({ longDuration: duration }),
        });
      const shown = h('span.ns-faint', shots(state.choices.longDuration));
      const slider = h('input', {
        type: 'range',
        min: 30,
        max: longMost,
        step: longStep,
        value: state.choices.longDuration,
        ariaLabel: t('w:videoStudio.duration.label'),
        oninput: () => void (shown.textContent = shots(Number(slider.value))),
        onchange() {
          state.choices.longDuration = Number(slider.value);
          studio.askQuote();
          studio.paint();
        },
      });
      return [
        h('.ns-row', h('h4', t('w:videoStudio.duration.label')), shown),
        slider,
        h(
          '.ns-row.vd-range',
          h('span.ns-faint', t('w:videoStudio.long.rangeMin')),
          h('span.ns-faint', t('w:videoStudio.long.rangeMax', { duration: seconds(longMost) })),
        ),
      ];
    },
  );
  const source = livePart(
    'ns-stack',
    () => state.choices.isManual,
    () => {
      const choose = (isManual: boolean) => () => {
        state.choices.isManual = isManual;
        studio.paint();
      };
      return [
        h('h4', t('w:videoStudio.long.clipSource')),
        chips(
          t('w:videoStudio.long.clipSource'),
          chip(t('w:videoStudio.long.aiBuilds'), !state.choices.isManual, choose(false)),
          chip(t('w:videoStudio.long.iWrite'), state.choices.isManual, choose(true)),
        ),
      ];
    },
  );
  const split = h('span.ns-faint');
  const told = h(
    '.ns-stack',
    h(
      'div',
      h('h4', t('w:videoStudio.long.fullStory')),
      h('p.ns-faint', t('w:videoStudio.long.fullStoryOptional')),
    ),
    story.node,
    split,
  );
  const written = h(
    '.ns-stack',
    h('p.ns-faint', t('w:videoStudio.long.manualIntro')),
    clips.map(({ row }) => row),
  );
  const body = h(
    '.ns-stack',
    length.node,
    source.node,
    told,
    written,
    field(t('w:videoStudio.long.speechLock'), voice, t('w:videoStudio.long.speechLockHint')),
    h('p.ns-faint', t('w:videoStudio.long.footer')),
  );

  return {
    node: h('.vd-long', head.node, body),
    update() {
      const { choices, texts: now } = state;
      for (const part of [head, length, source]) part.update();
      body.hidden = !choices.isLong || !isOffered();
      told.hidden = choices.isManual;
      written.hidden = !choices.isManual;
      split.textContent = t('w:videoStudio.long.aiSplit', { count: clipCount(choices) });
      story.show(now.story);
      for (const [at, clip] of clips.entries()) {
        clip.row.hidden = at >= writtenClips(choices);
        clip.show(now.clips[at] ?? '');
      }
      if (voice.value !== now.voiceStyle) voice.value = now.voiceStyle;
    },
  };
}
