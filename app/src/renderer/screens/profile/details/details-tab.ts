// The owner's name and email, and how the AI writes to them.
import { busyButton } from '../../../controls/busy-button.ts';
import { choiceButtons } from '../../../controls/choice-buttons.ts';
import { keepFields, type KeptFields, type Values } from '../../../controls/kept-fields.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { saveOver } from '../../../controls/save-over.ts';
import { button } from '../../../shared/element.ts';
import { joined } from '../../../words/figures.ts';
import { badge, fmtDay, textWithoutSecret, fill, h, type ScreenContext } from '../../host/index.ts';
import { field, status, statusLine } from '../../kits/account/index.ts';
import { saveProfile, type AccountProfile, type ProfileRecord } from '../profile-record.ts';
import { t, type ProfileWord } from '../words.ts';

interface Choice {
  id: string;
  icon: string;
  label: ProfileWord;
  about: ProfileWord;
}

const PERSONALITY: Choice[] = [
  { id: 'enthusiastic', icon: '🔥', label: 'profile.9', about: 'profile.12' },
  { id: 'friendly', icon: '😊', label: 'profile.10', about: 'profile.13' },
  { id: 'technical', icon: '🔧', label: 'profile.11', about: 'profile.14' },
];
const LENGTH: Choice[] = [
  { id: 'none', icon: '⚡', label: 'profile.16', about: 'profile.19' },
  { id: 'concise', icon: '📝', label: 'profile.17', about: 'profile.20' },
  { id: 'detailed', icon: '📖', label: 'profile.18', about: 'profile.21' },
];

const LABELS = { name: 'profile.2', personality: 'profile.8', length: 'profile.15' } as const;

export function detailsForm(ctx: ScreenContext, record: ProfileRecord): HTMLElement {
  const head = h('.profile-head');
  const name = h('input', { dir: 'auto', autocomplete: 'name' });
  const email = h('input', { dir: 'ltr', readOnly: true });
  const since = h('p.muted');
  const personality = choiceRow(t('profile.8'), PERSONALITY, 'enthusiastic');
  const length = choiceRow(t('profile.15'), LENGTH, 'concise');
  const line = statusLine();
  let kept: KeptFields | undefined;

  const begun = h('div');
  const form = h(
    '.ns-stack.profile-details',
    head,
    begun,
    field(t('profile.2'), name),
    field(t('email'), email, t('profile.4')),
    since,
    h(
      'section.ns-card.ns-stack',
      h('h2', t('profile.6')),
      h('p.muted', t('profile.7')),
      personality.node,
      length.node,
    ),
    h('.ns-row', busyButton('primary', t('save'), save), line),
  );
  const fieldsOf = (profile: AccountProfile) => ({
    name: profile.full_name,
    personality: personality.known(profile.ai_personality),
    length: length.known(profile.ai_response_length),
  });
  record.follow((profile) => {
    fill(head, avatar(ctx, profile), whoLines(profile));
    email.value = profile.email;
    const date = fmtDay(profile.created_date);
    since.textContent = `${t('profile.5')} ${date || '-'}`;
    const stored = fieldsOf(profile);
    if (kept) return void kept.mergeRecord(stored);
    name.value = stored.name;
    personality.set(stored.personality);
    length.set(stored.length);
    kept = keepFields(form, { ...ctx.copyOf('profile', 'own'), fields: { name, personality, length } });
    fill(begun, earlierChangesNote(kept, kept.fill));
  });

  /** A save replaces the whole profile, so it merges in changes made elsewhere, such as the name in Settings. */
  async function save() {
    status(line);
    if (!kept) return;
    try {
      const done = await saveOver<Values, Partial<AccountProfile> & { full_name: string }>(kept, {
        async read(): Promise<Values> {
          const now = await record.fresh();
          if (!now) throw new Error(t('profile.47'));
          return fieldsOf(now);
        },
        write: async (value) => {
          const sent = {
            full_name: String(value.name),
            ai_personality: String(value.personality),
            ai_response_length: String(value.length),
          };
          return { ...sent, ...(await saveProfile(ctx, sent)) };
        },
        nameOf: (field) => t(LABELS[field as keyof typeof LABELS]),
        sayValue(_, value) {
          const choice = [...PERSONALITY, ...LENGTH].find(({ id }) => id === value);
          return choice ? t(choice.label) : String(value);
        },
        signal: ctx.signal,
      });
      if (!done || ctx.signal.aborted) return;
      ctx.forget('profile');
      record.merge(done.saved);
      ctx.window.renameOwner(done.saved.full_name);
      status(line, t('saved'), 'ok');
    } catch (failure) {
      status(line, textWithoutSecret(failure, t('profile.47')), 'error', failure);
    }
  }

  return form;
}

function choiceRow(name: string, choices: Choice[], first: string) {
  const about = h('p.ns-faint');
  let current = first;
  const row = choiceButtons(
    { class: 'segmented', name: () => name },
    choices.map(({ id }) => id),
    (id) => {
      const { icon, label } = choices.find((choice) => choice.id === id)!;
      return button('', `${icon} ${t(label)}`, () => set(id));
    },
  );
  function set(id: string) {
    current = id;
    row.mark(id);
    const shown = choices.find((choice) => choice.id === id);
    about.textContent = shown ? t(shown.about) : '';
  }
  set(first);
  return {
    node: h('.field', h('span', name), h('div', row.node), about),
    get: () => current,
    set,
    /** Returns `id`, or the default choice if this version doesn't know `id`. */
    known: (id: string) => (choices.some((choice) => choice.id === id) ? id : first),
  };
}

function avatar(ctx: ScreenContext, profile: AccountProfile) {
  const box = h('span.profile-avatar', { ariaHidden: 'true' }, initials(profile));
  const src = ctx.media(profile.picture_url);
  if (!src) return box;
  const picture = h('img', { src, alt: '', referrerPolicy: 'no-referrer' });
  picture.onerror = () => fill(box, initials(profile));
  return fill(box, picture);
}

const initials = ({ full_name, email }: Pick<AccountProfile, 'full_name' | 'email'>) =>
  (full_name.trim() || email || 'U')
    .split(/\s+/)
    .slice(0, 2)
    .map((word) => ([...word][0] ?? '').toUpperCase())
    .join('');

function whoLines({ full_name, email, auth_provider, plan_label, role }: AccountProfile) {
  const provider = auth_provider !== 'email' && auth_provider;
  return h(
    '.ns-grow',
    h('h2', h('bdi', full_name || email)),
    h(
      'p.ns-row',
      h('bdi.literal', { dir: 'ltr' }, email),
      provider && badge(provider[0]!.toUpperCase() + provider.slice(1)),
    ),
    h('p.muted', joined(plan_label, role !== 'user' && role)),
  );
}
