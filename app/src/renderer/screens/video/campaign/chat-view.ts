// The conversation with the campaign's agent.
import { onEnter } from '../../../shared/keys.ts';
import { button, h, icon, livePart, pickFiles, textarea } from '../../kits/making/index.ts';
import { t } from '../words.ts';
import type { Campaign } from './campaign.ts';
import type { Attachment, Message } from './records.ts';

const FILES = 'image/*,.txt,.md,.csv,.json';

const fileMark = ({ type, name }: Pick<Attachment, 'type' | 'name'>) =>
  `${type === 'image' ? '🖼️' : '📎'} ${name}`;

function messageRow({ role, content, atts }: Message) {
  return h(
    'li',
    { class: `vd-message ${role}` },
    h('p.ck-lines', { dir: 'auto' }, content),
    !!atts?.length && h('p.ns-faint', { dir: 'auto' }, atts.map(fileMark).join(' · ')),
  );
}

export function chatView(campaign: Campaign) {
  const { state } = campaign;
  const hasGoal = () => !!state.work.goal || state.work.messages.some(({ role }) => role === 'user');
  const skip = livePart(
    '',
    () => [state.work.isPlanning, state.work.isChatting, hasGoal()],
    () => {
      const { isPlanning, isChatting } = state.work;
      return button(
        t(isPlanning ? 'w:videoStudio.campaign.building' : 'w:videoStudio.campaign.skipToGen'),
        campaign.plan,
        { icon: 'forward', small: true, disabled: isPlanning || isChatting || !hasGoal() },
      );
    },
  );
  const messages = livePart(
    '',
    () => [state.work.messages, state.work.isChatting],
    () =>
      h(
        'ol.vd-messages',
        state.work.messages.map(messageRow),
        state.work.isChatting &&
          h('li.ns-faint', { role: 'status' }, t('w:videoStudio.campaign.agentThinking')),
      ),
  );
  const files = livePart(
    'ns-row',
    () => state.files.map(({ name }) => name),
    () =>
      state.files.map((file) =>
        h(
          'span.ns-badge.vd-file',
          h('bdi', fileMark(file)),
          button('', () => campaign.dropFile(file), { icon: 'close', small: true, title: t('remove') }),
        ),
      ),
  );
  const box = textarea({
    rows: 2,
    placeholder: t('w:videoStudio.campaign.chatPlaceholder'),
    ariaLabel: t('w:videoStudio.campaign.chatPlaceholder'),
    oninput() {
      state.text = box.value;
      campaign.keep();
      updateSend();
    },
    onkeydown: onEnter(campaign.send),
  });
  const send = button([icon('send', 15), t('send')], campaign.send, {
    kind: 'primary',
  });
  const updateSend = () => void (send.disabled = !campaign.maySend());
  const attach = button('', async () => campaign.attach(await pickFiles(FILES, true)), {
    kind: 'plain',
    icon: 'clip',
    title: t('w:videoStudio.campaign.attachTitle'),
  });

  return {
    node: h(
      '.ns-card.ns-stack',
      h('.ns-row', h('h4.ns-grow', t('w:videoStudio.campaign.chatWithAgent')), skip.node),
      messages.node,
      files.node,
      h('.vd-write', attach, box, send),
    ),
    update() {
      for (const part of [skip, messages, files]) part.update();
      if (box.value !== state.text) box.value = state.text;
      updateSend();
    },
  };
}
