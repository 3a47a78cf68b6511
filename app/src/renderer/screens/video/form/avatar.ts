// The choice of a talking avatar and of its voice.
import { fixed } from '../../../words/figures.ts';
import { button, field, fill, h, note, select, toggle } from '../../kits/making/index.ts';
import { searchable } from '../../../words/searchable.ts';
import { livePart } from '../../kits/making/live-part.ts';
import { searchInput } from '../../host/index.ts';
import type { Choice } from '../records.ts';
import { modelOf } from '../rules.ts';
import type { Studio } from '../studio.ts';
import { t } from '../words.ts';

export function avatarPickers(studio: Studio) {
  const { state } = studio;
  const isAvatar = () => modelOf(state.meta, state.choices).provider === 'heygen';
  const queries = { avatarId: '', voiceId: '' };

  function picker(name: string, search: string, all: Choice[], key: 'avatarId' | 'voiceId') {
    const count = h('span.ns-faint', { role: 'status' });
    const list = select([], undefined, { ariaLabel: name });
    list.onchange = () => {
      state.choices[key] = list.value;
      studio.paint();
    };
    const box = searchInput(search, {
      value: queries[key],
      oninput() {
        queries[key] = box.value;
        show();
      },
    });
    function show() {
      const wanted = searchable(queries[key].trim());
      const found = all.filter((one) => searchable(Object.values(one).join(' ')).includes(wanted));
      count.textContent = t('w:videoStudio.heygen.matches', { count: found.length });
      fill(
        list,
        found.map(({ id, name: called, language, gender }) =>
          h('option', { value: id }, [called, language, gender].filter(Boolean).join(' · ')),
        ),
      );
      list.value = state.choices[key];
    }
    show();
    return h('.ns-stack', h('.ns-row', h('h4', name), count), box, list);
  }

  return livePart(
    '',
    () => {
      const { avatarId, voiceId, speed, hasCaptions } = state.choices;
      return [
        ...[isAvatar(), state.meta.hasHeyGen, state.people, state.isLoadingPeople],
        ...[avatarId, voiceId, speed, hasCaptions],
      ];
    },
    () => {
      const { people, isLoadingPeople, choices } = state;
      if (!isAvatar()) return null;
      if (!state.meta.hasHeyGen) return note(t('w:videoStudio.heygen.notConfigured'), 'warn');
      const refresh = button(
        t(isLoadingPeople ? 'w:videoStudio.heygen.refreshing' : 'w:videoStudio.heygen.refreshList'),
        () => studio.loadPeople(true),
        { small: true, disabled: isLoadingPeople },
      );
      if (!people) return isLoadingPeople ? note(t('w:videoStudio.heygen.loading')) : refresh;
      const speedText = () => t('w:videoStudio.heygen.voiceSpeed', { speed: fixed(choices.speed, 1) });
      const speedLabel = h('span', speedText());
      const speed = h('input', {
        type: 'range',
        min: 0.5,
        max: 1.5,
        step: 0.1,
        value: choices.speed,
        ariaLabel: speedText(),
        oninput() {
          state.choices.speed = Number(speed.value);
          speedLabel.textContent = t('w:videoStudio.heygen.voiceSpeed', {
            speed: fixed(state.choices.speed, 1),
          });
        },
      });
      return h(
        '.ns-card.ns-stack',
        picker(t('w:videoStudio.heygen.avatar'), t('ck_search_avatars'), people.avatars, 'avatarId'),
        picker(t('voice'), t('w:videoStudio.heygen.searchVoice'), people.voices, 'voiceId'),
        h('.ns-stack', speedLabel, speed),
        field(
          t('w:videoStudio.heygen.captions'),
          toggle(choices.hasCaptions, (isOn) => void (state.choices.hasCaptions = isOn)),
        ),
        h('.ns-row', refresh),
      );
    },
  );
}
