// The dialog in which a post is planned, changed, or written from scratch. `planning.ts` has the logic.
import './schedule.css';
import { failureLine } from '../../../controls/fields.ts';
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import type { OpenDialog } from '../../../controls/open-dialog.ts';
import { button } from '../../../shared/element.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { fromLocalInput, toLocalInput } from '../../../../shared/zoned-time.ts';
import { fill, h, partOf, repaint, setText, type ScreenContext } from '../../host/index.ts';
import { mediaKind } from '../../kits/social/index.ts';
import type { Hub, ScheduleRequest } from '../hub.ts';
import { isOpen } from '../post-records.ts';
import { postTime } from '../post-time.ts';
import { postPreview, type PreviewOf } from '../preview/post-preview.ts';
import { t } from '../words.ts';
import { itemLine, itemPicker, newPostFields } from './content-fields.ts';
import { placeFields } from './place-fields.ts';
import { planning, type Planning } from './planning.ts';
import { problemList } from './problems.ts';

export function scheduleSheet(hub: Hub, request: ScheduleRequest): OpenDialog {
  const { ctx, leave } = partOf(hub.ctx);
  const { slot } = request;
  const mayChange = !slot || isOpen(slot);
  const post = planning(ctx, hub, request, {
    changed: paint,
    edit(tab) {
      const { item } = post.state;
      sheet.close();
      hub.openItem(item, tab);
    },
    isAsSeen: () => preview.isStillSo(),
  });

  const isFixed = !!(slot || request.item);
  const content = isFixed ? itemLine(ctx, post, slot) : itemPicker(hub, post);
  const newPost = isFixed ? undefined : newPostFields(ctx, post);
  const places = placeFields(hub, post, mayChange);
  const time = timeField(hub, post, mayChange);
  const previewOf = previewer(ctx, hub, post);
  const preview = postPreview(ctx, hub.calls, previewOf(), () => paint());
  const notApproved = h('p.ns-faint');
  const progress = h('p', { role: 'status' });
  const found = h('.ns-stack', { 'aria-live': 'polite' });
  const trouble = failureLine();
  const submit = h('button.primary', { type: 'submit', hidden: !mayChange });
  const cancel = button('', t('cancel'), async () => (await mayClose()) && sheet.close());
  const whenOtherTitle = whenDifferent();
  const whenFound = whenDifferent();

  const sheet: OpenDialog = ctx.sheet({
    title: '',
    over: hub.over,
    class: 'hub-schedule wide',
    mayClose,
    body: h(
      '.hub-schedule-body',
      preview.node,
      h(
        '.ns-stack',

        earlierChangesNote(post.copy, post.discard),
        content.node,
        newPost?.node,
        request.hint && h('p.ns-faint', request.hint),
        places.nodes,
        time.node,
        notApproved,
        progress,
        found,
        trouble,
      ),
    ),
    actions: [cancel, submit],
    async onSubmit() {
      const said = await post.send();
      if (!said) return;
      sheet.close();
      hub.postsChanged(said);
    },
  });

  function paint() {
    if (ctx.signal.aborted) return;
    const { item, phase } = post.state;
    const title = t(slot ? 'sched.titleEdit' : item ? 'sched.title' : 'newPost');
    whenOtherTitle(title, () => fill(sheet.heading, title));
    content.show();
    newPost?.show();
    places.show();
    time.show();

    notApproved.textContent = post.lacksApproval() ? t('sched.notApproved') : '';
    tell(progress, post.state.progress);
    tell(trouble, post.state.trouble);
    const problems = post.problems() ?? [];
    whenFound([problems, post.fixes.state], () => {
      repaint(found, () => problemList(problems, post.fixes));
      if (problems.length) found.scrollIntoView({ block: 'nearest' });
    });

    preview.update(previewOf());
    submit.disabled = !post.mayBeSent() || preview.isBehind();
    submit.textContent =
      phase === 'creating'
        ? t('saving')
        : phase === 'checking'
          ? t('checking')
          : t(slot ? 'save' : post.isOnlyWarned() ? 'sched.anyway' : 'sched.schedule');
  }

  async function mayClose() {
    return (
      !post.isWritten() ||
      ctx.confirm(t('sched.discardBody'), {
        title: t('sched.discard'),
        ok: t('sched.discardYes'),
        danger: true,
      })
    );
  }

  hub.ctx.signal.addEventListener('abort', post.leave);
  ctx.onLeave(hub.onChange(paint));
  ctx.whenOutdated(post.refresh);
  void sheet.closed.then(() => {
    leave();
    if (hub.ctx.signal.aborted) return;
    hub.ctx.signal.removeEventListener('abort', post.leave);
    post.close();
  });
  paint();
  void post.start().then(newPost?.keepInSight);
  return sheet;
}

/** Sets a line's text. Scrolls to a line that was empty, since it may be out of sight under a long form. */
function tell(line: HTMLElement, words: string) {
  if (line.textContent === words) return;
  const isNew = !line.textContent;
  line.textContent = words;
  if (isNew) line.scrollIntoView({ block: 'nearest' });
}

function timeField(hub: Hub, post: Planning, mayChange: boolean) {
  const when = h('input', {
    type: 'datetime-local',
    required: true,
    dir: 'ltr',
    oninput: () => void post.chooseTime(fromLocalInput(when.value, hub.zone())?.getTime()),
  });
  const name = h('span');
  const shifted = h('p.hub-shifted', { role: 'status' });
  const whenOtherZone = whenDifferent();
  return {
    node: h('div', h('label.field', name, when), shifted),
    show() {
      const { at, phase, turn } = post.state;
      const zone = hub.zone();
      whenOtherZone([zone, turn], () => {
        name.textContent = t('sched.when', { z: zone });
        if (at) when.value = toLocalInput(at, zone);
      });
      when.disabled = !mayChange || !!phase;
      const isShifted =
        at !== undefined && !!when.value && toLocalInput(at, zone) !== when.value.slice(0, 16);
      const said = isShifted ? t('sched.shifted', { t: postTime(at, zone) }) : '';
      setText(shifted, said);
    },
  };
}

/** What the preview shows: the item as the platform has it, or what is being written. */
function previewer(ctx: ScreenContext, hub: Hub, post: Planning) {
  let first: { file: File; url: string } | undefined;
  return (): PreviewOf => {
    const { network, account, format, isAccountChosen } = post.where();
    const common = { network, account, format, lacksChoice: !isAccountChosen };
    const { item, draft } = post.state;
    if (item) return { ...common, item, state: post.versions() };
    const [file] = draft.files;
    if (file && file !== first?.file) first = { file, url: ctx.objectUrl(file) };
    const version = file && {
      number: 1,
      media: first!.url,
      poster: '',
      isPicture: mediaKind(file) !== 'video',
    };
    const own = hub.accounts(network).find(({ id }) => id === account);
    const kind = post.kind() ?? 'text';
    return { ...common, draft: { caption: draft.text, kind, isApproved: true, account: own, version } };
  };
}
