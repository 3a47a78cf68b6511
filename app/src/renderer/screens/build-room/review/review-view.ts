// The owner's review of a result, which is stored only on this computer and approves nothing.
import { earlierChangesNote } from '../../../controls/earlier-changes-note.ts';
import { fill, h } from '../../host/index.ts';
import { button, field, input, select, textarea } from '../../kits/making/index.ts';
import type { Conversation } from '../conversation/conversation.ts';
import {
  hasRoomFor,
  isOutdated,
  LONGEST_TEXT,
  MOST_CUES,
  readReview,
  reviewState,
  reviewStatuses,
  type Cue,
  type Review,
  type ReviewStatus,
} from '../library/record.ts';
import { statusWord } from '../model/event-words.ts';
import { kindWord, receiptsOf, revisionOf, type Receipt, type Result } from '../model/result.ts';
import { cueTime, mediaView } from '../panel/media-view.ts';
import { say } from '../parts.ts';
import type { Room } from '../room.ts';
import type { RoomActions } from '../room-actions.ts';
import { t } from '../words.ts';
import { REVIEW_WORDS } from './review-words.ts';
import { unsavedReviews } from './unsaved.ts';

export function reviewView(
  { ctx, library, results }: Room,
  { state }: Conversation,
  actions: RoomActions,
  result: Result,
  back: () => void,
) {
  const made = state.cards.map(results.of);
  const reviews = unsavedReviews(ctx);
  const begun = reviews.get(result.key);
  const revision = begun?.revision ?? revisionOf(result, made);
  const stored = readReview(library.current.reviews.get(result.key));
  const saved: Review = { ...stored, status: reviewState(stored, revision) };
  let review = begun?.review ?? saved;
  let cueAt = begun?.cueAt;
  let isChanged = !!begun;

  const text = { oninput: changed };
  const name = input({ ...text, value: review.title, maxLength: 160, placeholder: result.title });
  const collection = input({ ...text, value: review.collection, maxLength: 80 });
  const status = select(
    reviewStatuses.map((value) => ({ value, label: t(REVIEW_WORDS[value]) })),
    review.status,
    { onchange: changed },
  );
  const notes = textarea({ ...text, value: review.notes, rows: 4, maxLength: LONGEST_TEXT });
  const cueText = textarea({ ...text, value: begun?.cueText ?? '', rows: 2, maxLength: 2000 });
  const cueLabel = h('span');
  const cueForm = h(
    '.ns-stack.wr-cue-form',
    h('label.field', cueLabel, cueText),
    h('.ns-row', button(t('cr_wr_dl_add_cue'), addCue, { kind: 'plain' })),
  );
  const cueList = h('ul.wr-cues');
  const note = h('span.ns-faint.ns-grow', { role: 'status' });

  const isMedia = ['image', 'video', 'audio'].includes(result.kind);
  const media = isMedia ? mediaView(ctx, result, { compose: actions.compose, onCue: openCue }) : undefined;

  /** The review to save, including a cue (a timed comment) not added yet. Undefined if there are too many cues. */
  function pending(): Review | undefined {
    const cue = cueAt === undefined ? '' : cueText.value.trim();
    if (cue && review.cues.length >= MOST_CUES) {
      say(note, t('cr_wr_dl_cue_limit'));
      return undefined;
    }
    const cues = cue ? [...review.cues, newCue(cue)] : review.cues;
    return {
      ...review,
      title: name.value,
      collection: collection.value,
      status: status.value as ReviewStatus,
      notes: notes.value,
      cues,
    };
  }

  const newCue = (cue: string): Cue => ({ id: crypto.randomUUID(), seconds: cueAt ?? 0, text: cue });

  function changed() {
    isChanged = true;
    say(note, t('cr_wr_unsaved'));
    reviews.set(result.key, {
      review: {
        ...review,
        title: name.value,
        collection: collection.value,
        status: status.value as ReviewStatus,
        notes: notes.value,
      },
      revision,
      cueText: cueText.value,
      cueAt,
    });
  }

  function openCue(seconds: number) {
    if (cueText.value) return; // keep the moment whose comment is being written
    cueAt = seconds;
    paintCues();
    cueText.focus();
  }

  function addCue() {
    const cue = cueText.value.trim();
    if (!cue) return;
    if (review.cues.length >= MOST_CUES) return say(note, t('cr_wr_dl_cue_limit'));
    review = { ...review, cues: [...review.cues, newCue(cue)] };
    cueAt = undefined;
    cueText.value = '';
    changed();
    paintCues();
  }

  function removeCue(cue: Cue) {
    review = { ...review, cues: review.cues.filter((one) => one !== cue) };
    changed();
    paintCues();
  }

  function paintCues() {
    cueForm.hidden = cueAt === undefined;
    fill(cueLabel, `${t('cr_wr_dl_cue_text')} ${cueTime(cueAt ?? 0)}`);
    fill(
      cueList,
      review.cues.map((cue) => {
        const time = cueTime(cue.seconds);
        const jump = { kind: 'plain', small: true, title: `${t('cr_wr_dl_jump')} ${time}` } as const;
        const remove = { icon: 'close', small: true, title: t('cr_wr_dl_remove_cue') };
        return h(
          'li.ns-row',
          button(time, () => media?.seek(cue.seconds), jump),
          h('span.ns-grow.ck-lines', { dir: 'auto', 'data-row-name': '' }, cue.text),
          button('', () => removeCue(cue), remove),
        );
      }),
    );
  }

  function save(): boolean {
    const next = pending();
    if (!next) return false;
    const saved = { ...next, revision, updatedAt: new Date().toISOString() };
    let isFull = false;
    const isSaved = library.update(({ reviews }) => {
      isFull = !hasRoomFor(reviews, result.key);
      if (isFull) return false;
      // the result may have become a favourite meanwhile
      const { favorite } = readReview(reviews.get(result.key));
      reviews.set(result.key, { ...saved, favorite });
    });
    if (!isSaved) {
      say(note, t(isFull ? 'cr_wr_dl_full' : 'cr_wr_save_failed'));
      return false;
    }
    review = readReview(saved);
    cueAt = undefined;
    cueText.value = '';
    forget();
    paintCues();
    say(warning, '');
    say(note, t('saved'));
    return true;
  }

  function forget() {
    isChanged = false;
    reviews.delete(result.key);
  }

  function showSaved() {
    review = saved;
    [name.value, collection.value, notes.value] = [review.title, review.collection, review.notes];
    status.value = review.status;
    cueText.value = '';
    cueAt = undefined;
    isChanged = false;
    paintCues();
    say(note, '');
  }

  async function leaveReview() {
    if (isChanged) {
      const answer = await ctx.dialog<'keep' | 'discard' | 'save'>(
        t('cr_wr_dl_review'),
        h('p.muted', t('cr_wr_dl_discard_hint')),
        [
          { label: t('unsaved_stay'), value: 'keep' },
          { label: t('cr_wr_dl_discard'), value: 'discard', kind: 'danger' },
          { label: t('cr_wr_dl_save'), value: 'save', kind: 'primary' },
        ],
      );
      if (answer !== 'discard' && (answer !== 'save' || !save())) return;
      forget();
    }
    back();
  }

  function askForFix() {
    const asked = pending();
    if (!asked) return;
    actions.compose(
      [
        `${t('cr_wr_fix_heading')}: ${asked.title || result.title || result.kind}`,
        result.url,
        '',
        t('cr_wr_fix_body'),
        asked.notes,
        ...(asked.cues.length ? asked.cues.map((cue) => `[${cueTime(cue.seconds)}] ${cue.text}`) : ['']),
      ].join('\n'),
    );
  }

  const warning = h('p.ck-warn', { role: 'status' });
  const isNewVersion = isOutdated(stored, revision) && stored.status === 'reviewed';
  say(warning, isNewVersion ? t('cr_wr_dl_new_version') : '');
  const node = h(
    '.wr-panel-page.ns-stack',

    h(
      '.ns-row',
      button(t('cr_wr_dl_back'), leaveReview, { kind: 'plain' }),
      button(t('open'), () => actions.showResult(result), { icon: 'external' }),
    ),
    h('h3', { dir: 'auto' }, review.title || result.title || kindWord(result.kind)),
    earlierChangesNote(reviews.of(result.key), showSaved),
    media?.node,
    h('p.ns-faint', t('cr_wr_dl_local')),
    warning,
    field(t('name'), name),
    field(t('cr_wr_dl_collection'), collection),
    field(t('status'), status),
    field(t('cr_wr_dl_notes'), notes),
    cueForm,
    cueList,
    receipts(receiptsOf(result, made)),
    h(
      '.ns-row.ns-end.wr-review-foot',
      note,
      button(t('cr_wr_dl_draft'), askForFix, { kind: 'plain' }),
      button(t('cr_wr_dl_save'), save, { kind: 'primary' }),
    ),
  );
  say(note, begun ? t('cr_wr_unsaved') : '');
  note.hidden = false; // an empty note keeps its space
  paintCues();
  return { node, leave: () => media?.leave() };
}

const receipts = (list: Receipt[]) =>
  h(
    'details',
    h('summary', t('cr_wr_dl_receipts')),
    h('p.ns-faint', t('cr_wr_dl_source_hint')),
    !list.length && h('p.ns-faint', t('cr_wr_dl_no_receipts')),
    list.map(({ runId, jobId, status }) =>
      h(
        'dl.wr-facts',
        h('dt', t('cr_wr_dl_run')),
        h('dd', { dir: 'ltr' }, runId || '-'),
        h('dt', t('cr_wr_dl_job')),
        h('dd', { dir: 'ltr' }, jobId || '-'),
        h('dt', t('status')),
        h('dd', statusWord(status)),
      ),
    ),
  );
