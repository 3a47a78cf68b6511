// The view of a call: who is speaking, the transcript, a running build, and requests for approval.
import { busyButton } from '../../controls/busy-button.ts';
import { shortAtFirst } from '../../controls/short-at-first.ts';
import { h, setText, type Child, type ScreenContext } from '../host/index.ts';
import type { openCall } from './call/index.ts';
import type { Choices } from './choices.ts';
import type { openRepaintedParts } from './repainted-parts.ts';
import type { openBuilds } from './tools/builds.ts';
import type { openAgentRelay } from './tools/agent-relay.ts';
import { t } from './words.ts';
import { wave } from './wave.ts';

const SHORT = 220;

interface Parts {
  ctx: ScreenContext;
  part: ReturnType<typeof openRepaintedParts>['part'];
  call: ReturnType<typeof openCall>;
  builds: ReturnType<typeof openBuilds>;
  relay: ReturnType<typeof openAgentRelay>;
  choices: Choices;
}

export function callStage({ ctx, part, call, builds, relay, choices }: Parts) {
  const waves = wave(ctx, call.status, call.pitches);
  const status = h('p.vt-status', { role: 'status' });
  const transcript = h('.vt-transcript', {
    hidden: true,
    tabIndex: 0,
    role: 'log',
    ariaLabel: t('transcript'),
  });
  const node = h(
    'section.vt-stage',
    waves,
    status,
    part(
      '.vt-line',
      () => builds.current()?.phase,
      () =>
        builds.current() && [
          h('strong', t('building')),
          ' ',
          h('span', { dir: 'auto' }, builds.current()!.phase),
        ],
    ),
    part(
      '.vt-asks',
      () => [relay.pending(), relay.isDeciding(), relay.failure(), choices.approvalMode],
      approvalCard,
    ),
    part(
      'p.vt-hint',
      () => [choices.mode, call.isOn(), call.error()],
      () => !call.isOn() && !call.error() && t(`hint_${choices.mode === 'meeting' ? 'chat' : choices.mode}`),
    ),
    part('.vt-unlock', call.needsUnlock, () =>
      call.needsUnlock() ? busyButton('primary', t('unlock'), call.unlock) : null,
    ),
    transcript,
  );
  function approvalCard(): Child {
    const asked = relay.pending();
    if (!asked) return null;
    const decide = (key: 'approve' | 'reject', className: string) =>
      h(
        'button',
        {
          type: 'button',
          class: className,
          dataset: { act: key },
          ariaBusy: relay.isDeciding() && 'true',
          onclick: () => relay.decide(asked.id, key === 'approve'),
        },
        t(key),
      );
    return h(
      '.ns-card.vt-approval',
      h('h3', t('approval_title')),
      asked.summary && h('p', { dir: 'auto' }, asked.summary),
      asked.words && shortAtFirst(asked.words, SHORT),
      relay.failure() && h('p.failure', { role: 'alert' }, relay.failure()),
      h('.ns-row', decide('approve', 'primary'), decide('reject', '')),
      choices.approvalMode === 'voice' && h('p.ns-faint', t('approval_hint')),
    );
  }

  function paintStatus() {
    const words = call.error() || t(`status_${call.status()}`);
    setText(status, words);
    status.classList.toggle('bad', call.error() !== '');
  }

  function paintTranscript() {
    const lines = call.transcript();
    transcript.hidden = !lines.length;
    // keeps the rows that are there, so that a text being read or selected stays in place
    while (transcript.childElementCount > lines.length) transcript.lastElementChild?.remove();
    for (const [at, { role, text }] of lines.entries()) {
      const row = transcript.children[at] ?? transcript.appendChild(h('p', { dir: 'auto' }));
      row.className = role;
      setText(row, text);
    }
    transcript.scrollTop = transcript.scrollHeight;
  }

  return {
    node,
    paintStatus,
    paintTranscript,
    /** Paints everything except the parts that repaint themselves when their data has changed. */
    paint() {
      paintStatus();
      paintTranscript();
      waves.classList.toggle('live', call.isOn());
    },
  };
}
