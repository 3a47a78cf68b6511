// One comment under a post and its answer, in the inbox's table and under a post's details.
import { failureLine } from '../../../controls/fields.ts';
import { whileBusy } from '../../../controls/busy-button.ts';
import { whileLocked } from '../../../controls/locked-form.ts';
import { openCopy } from '../../../controls/working-copy.ts';
import { sayFailed } from '../../../controls/failure-lines.ts';
import { button } from '../../../shared/element.ts';
import { onEnter } from '../../../shared/keys.ts';
import { fill, h, repaint, type ScreenContext } from '../../host/index.ts';
import { failureText, networkTile } from '../../kits/social/index.ts';
import type { AudienceComment } from '../audience-records.ts';
import type { Hub } from '../hub.ts';
import { postTime } from '../post-time.ts';
import { firstName } from '../rules/post-text.ts';
import { t } from '../words.ts';

const MOST_REPLIES = 3;
const REPLY_MAX = 2000;

interface Options {
  /** The post under which the comment stands. Only set for a row of the inbox's table. */
  post?: { title: string; picture: string; open(): void };
  onChanged(): unknown;
}

export function commentRow(
  ctx: ScreenContext,
  hub: Hub,
  comment: AudienceComment,
  { post, onChanged }: Options,
) {
  const { name, text, created, platform } = comment;
  let open: 'public' | 'private' | undefined;
  let state: 'replied' | 'hidden' | undefined = comment.isHidden
    ? 'hidden'
    : comment.isReplied
      ? 'replied'
      : undefined;
  let isBusy = false;
  const copy = openCopy(ctx.copyOf('reply', comment.id), { text: '', isPrivate: false }, showBegun);
  ctx.onLeave(copy.leave);

  const acts = h('.hub-comment-acts');
  const refused = failureLine();
  const answer = h('input', {
    type: 'text',
    dir: 'auto',
    maxLength: REPLY_MAX,
    oninput() {
      keep();
      paintAnswer();
    },
    onkeydown: steer,
  });
  const sendButton = button('primary', t('send'), () => send());
  const answerBox = h(
    '.hub-answer',

    answer,
    button('ghost', t('cancel'), end),
    sendButton,
  );
  const replies = comment.replies
    .slice(0, MOST_REPLIES)
    .map((reply) => h('p.hub-earlier', h('bdi', h('b', reply.name || t('reply.reply')), ' ', reply.text)));
  const said = h('.hub-comment-text', h('p', { dir: 'auto', 'data-row-name': '' }, text), replies);
  const time = h('span.ns-faint', postTime(created, hub.zone()));
  const who = h('b', { 'data-row-name': '' }, h('bdi', name));
  const openButtons = new Map<'public' | 'private', HTMLButtonElement>();

  const nodes: HTMLElement[] = post
    ? [
        h(
          'tr.hub-comment',
          h(
            'td.hub-what',
            h(
              'button.hub-link',
              { type: 'button', onclick: post.open },
              h(
                'span.hub-row',
                h(
                  'span.hub-thumb',
                  post.picture && h('img', { src: ctx.media(post.picture), alt: '', loading: 'lazy' }),
                ),
                h('bdi', post.title),
              ),
            ),
          ),
          h('td', networkTile(platform, { size: 22 })),
          h('td', who),
          h('td', said),
          h('td', time),
          h('td', acts, refused),
        ),
        h('tr.hub-answer-row', { hidden: true }, h('td', { colSpan: 6 }, answerBox)),
      ]
    : [h('li.hub-comment', h('.hub-row', who, time), said, acts, answerBox, refused)];
  const box = post ? nodes[1]! : answerBox;

  function paintAnswer() {
    sendButton.disabled = isBusy || !answer.value.trim();
  }

  function show(which: typeof open) {
    const was = open;
    unfold(which);
    if (open) keep();
    if (open) answer.focus();
    else if (was) openButtons.get(was)?.focus();
  }
  function unfold(which: typeof open) {
    open = which;
    box.hidden = !open;
    for (const [kind, opener] of openButtons) opener.ariaExpanded = String(kind === open);
    if (!open) return;
    const full = firstName(name) || name;
    answer.placeholder = t(open === 'private' ? 'reply.privatePlaceholder' : 'reply.placeholder', {
      name: full,
    });
    answer.ariaLabel = answer.placeholder;
    paintAnswer();
  }

  function keep() {
    const text = answer.value;
    copy.change({ text, isPrivate: !!text.trim() && open === 'private' });
  }
  /** Shows an answer that the owner has begun earlier but not sent. */
  function showBegun({ text, isPrivate }: { text: string; isPrivate: boolean }) {
    answer.value = text;
    unfold(isPrivate ? 'private' : 'public');
  }
  /** Call this when the answer was sent or given up. */
  function end() {
    answer.value = '';
    copy.end();
    show(undefined);
  }

  function steer(event: KeyboardEvent) {
    if (event.key === 'Escape') {
      event.preventDefault();
      event.stopPropagation();
      show(undefined);
    }
    onEnter(send)(event);
  }

  /** Sends a change. A failure leaves everything as it was, with the typed text. */
  async function act(work: () => Promise<unknown>, next: 'replied' | 'hidden') {
    if (isBusy) return false;
    isBusy = true;
    refused.textContent = '';
    paint();
    try {
      await work();
      state = next;
    } catch (failure) {
      sayFailed(refused, failure, failureText(failure, t('genericError')));
    }
    isBusy = false;
    const isDone = !refused.textContent;
    paint();
    return isDone;
  }

  const send = () =>
    whileBusy(sendButton, async () => {
      const message = answer.value.trim();
      if (!message || !open) return;
      const isPrivate = open === 'private';
      const reply = () => act(() => hub.calls.replyTo(comment, message, isPrivate), 'replied');
      const isSent = await copy.send(async () => {
        const isDone = await whileLocked(answerBox, reply);
        if (isDone) end();
        return isDone;
      });
      if (isSent) void onChanged();
    });
  async function hide() {
    if (!(await act(() => hub.calls.hideComment(comment), 'hidden'))) return;
    show(undefined);
    void onChanged();
  }

  function paint() {
    paintAnswer();
    repaint(acts, () => {
      openButtons.clear();
      if (state === 'hidden') return h('span.ns-faint', t('reply.hidden'));
      const opener = (kind: 'public' | 'private', word: string) => {
        const made = button('ghost tiny-btn', word, () => show(open === kind ? undefined : kind));
        made.ariaExpanded = String(open === kind);
        openButtons.set(kind, made);
        return made;
      };
      const hideButton = button('ghost tiny-btn', t('hide'), hide);
      hideButton.disabled = isBusy;
      return [
        state === 'replied' && h('span.hub-replied', t('reply.replied')),
        opener('public', t('reply.reply')),
        comment.mayReplyPrivately && opener('private', t('reply.private')),
        hideButton,
      ];
    });
  }

  box.hidden = true;
  paint();
  if (copy.isBegun()) showBegun(copy.value());
  return { nodes };
}

/** Updates a list of comments. Unchanged ones keep their nodes, and half-written answers. */
export function commentList(
  holder: HTMLElement,
  zone: () => string,
  build: (comment: AudienceComment) => HTMLElement[],
) {
  let kept = new Map<string, { facts: string; nodes: HTMLElement[] }>();
  return (comments: readonly AudienceComment[]) => {
    const next: typeof kept = new Map();
    for (const comment of comments) {
      const facts = JSON.stringify([comment, zone()]);
      const known = kept.get(comment.id);
      next.set(comment.id, known?.facts === facts ? known : { facts, nodes: build(comment) });
    }
    kept = next;
    const wanted = [...next.values()].flatMap(({ nodes }) => nodes);
    const stands =
      wanted.length === holder.children.length && wanted.every((node, at) => node === holder.children[at]);
    if (stands) return;
    const { activeElement } = document;
    fill(holder, wanted);
    if (activeElement instanceof HTMLElement && holder.contains(activeElement)) activeElement.focus();
  };
}
