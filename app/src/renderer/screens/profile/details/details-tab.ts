// Who the owner is, and how the AI talks to them.
import { busyButton } from '../../../controls/busy-button.ts';
import { choiceButtons } from '../../../controls/choice-buttons.ts';
import { button } from '../../../shared/element.ts';
import { joined } from '../../../words/figures.ts';
import { badge, discreetText, fill, h, type ScreenContext } from '../../host/index.ts';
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

export function detailsForm(ctx: ScreenContext, record: ProfileRecord): HTMLElement {
  const head = h('.profile-head');
  const name = h('input', { dir: 'auto', autocomplete: 'name', oninput: () => (isTyped = true) });
  const email = h('input', { dir: 'ltr', readOnly: true });
  const since = h('p.muted');
  const personality = choiceRow(t('profile.8'), PERSONALITY, 'enthusiastic');
  const length = choiceRow(t('profile.15'), LENGTH, 'concise');
  const line = statusLine();
  let isTyped = false;

  record.follow((profile) => {
    fill(head, avatar(ctx, profile), whoLines(profile));
    if (!isTyped) name.value = profile.full_name;
    email.value = profile.email;
    const date = ctx.fmtDate(profile.created_date, { dateStyle: 'medium' });
    since.textContent = `${t('profile.5')} ${date || '-'}`;
    personality.follow(profile.ai_personality);
    length.follow(profile.ai_response_length);
  });

  async function save() {
    status(line);
    try {
      if (!(await record.fresh())) return status(line, t('profile.47'), 'error');
      const sent = {
        full_name: name.value,
        ai_personality: personality.chosen(),
        ai_response_length: length.chosen(),
      };
      const saved = await saveProfile(ctx, sent);
      if (ctx.signal.aborted) return;
      isTyped = name.value !== sent.full_name; // written while it was being saved
      personality.settle(sent.ai_personality);
      length.settle(sent.ai_response_length);
      ctx.forget('profile');
      record.merge({ ...sent, ...saved, full_name: saved.full_name ?? sent.full_name });
      ctx.window.renameOwner(saved.full_name ?? sent.full_name);
      status(line, t('profile.46'), 'ok');
    } catch (failure) {
      status(line, discreetText(failure, t('profile.47')), 'error');
    }
  }

  return h(
    '.ns-stack.profile-details',
    head,
    field(t('profile.2'), name),
    field(t('profile.3'), email, t('profile.4')),
    since,
    h(
      'section.ns-card.ns-stack',
      h('h2', t('profile.6')),
      h('p.muted', t('profile.7')),
      personality.node,
      length.node,
    ),
    h('.ns-row', busyButton('primary', t('profile.36'), save), line),
  );
}

/** What the owner has chosen stays until it is saved, whatever arrives meanwhile. */
function choiceRow(name: string, choices: Choice[], first: string) {
  const about = h('p.ns-faint');
  let current = first;
  let isChosen = false;
  const row = choiceButtons(
    { class: 'segmented', name: () => name },
    choices.map(({ id }) => id),
    (id) => {
      const { icon, label } = choices.find((choice) => choice.id === id)!;
      return button('', `${icon} ${t(label)}`, () => {
        isChosen = true;
        show(id);
      });
    },
  );
  function show(id: string) {
    current = id;
    row.mark(id);
    const shown = choices.find((choice) => choice.id === id);
    about.textContent = shown ? t(shown.about) : '';
  }
  show(first);
  return {
    node: h('.field', h('span', name), h('div', row.node), about),
    chosen: () => current,
    follow: (id: string) => !isChosen && choices.some((choice) => choice.id === id) && show(id),
    settle: (saved: string) => void (isChosen = current !== saved),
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
