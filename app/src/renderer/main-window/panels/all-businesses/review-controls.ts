// The controls of a business's daily review, in which its leading agent looks at the figures and open matters: whether
// there is a review, and whether the agent acts on its own. Each review spends credits, so turning it on asks first.
import { shortened } from '../../../../shared/cut.ts';
import type { BusinessStanding, ReviewChanges } from '../../../../shared/records/business.ts';
import { localTimeZone } from '../../../../shared/zoned-time.ts';
import { busyButton } from '../../../controls/busy-button.ts';
import { makeToggle } from '../../../controls/fields.ts';
import { oneWrite } from '../../../controls/one-write.ts';
import { plainAgentName } from '../../../shared/agent-name.ts';
import { button, type Words } from '../../../shared/element.ts';
import { fill, h } from '../../../shared/h.ts';
import { localize } from '../../../shared/localized-nodes.ts';
import { serverMs } from '../../../shared/platform-time.ts';
import { qv2 } from '../../../shared/qv2.ts';
import { whenDifferent } from '../../../shared/when-different.ts';
import { inOwnDirection } from '../../../words/isolate.ts';
import { lookupLanguage } from '../../../words/lookup.ts';
import { fmtDate, relTime } from '../../../words/relative-time.ts';
import { reviewWords, runsOnItsOwn } from './standing.ts';
import { t } from './words.ts';

/** The switch that lets a business run on its own. Call the returned `update` after `business` has changed. */
export function businessAutonomy(business: BusinessStanding, onSaved: () => void) {
  const { toggle, box } = makeToggle(false);
  const lately = h('.biz-lately');
  const node = h(
    '.biz-autonomy',
    { dataset: { writeRow: '' } },
    h(
      'label',
      h(
        'span.biz-autonomy-text',
        h('strong', () => t('biz_auto')),
        h('span.panel-row-line', () => t('biz_auto_hint')),
      ),
      toggle,
    ),
    lately,
  );
  const { save, ask, endQuestion } = reviewSaver(business, node, box, () => {
    update();
    onSaved();
  });
  const draw = whenDifferent();
  localize(box, () => t('biz_auto'), 'ariaLabel');

  // the switch moves only when the change was saved
  box.onchange = () => {
    box.checked = runsOnItsOwn(business);
    if (box.checked) void save({ autonomous: false });
    else if (business.review?.on) void save({ on: true, autonomous: true });
    else
      ask(
        () => t('biz_auto_confirm', { name: leadName(business) }),
        () => t('biz_auto_turn_on'),
        { autonomous: true },
      );
  };

  function update() {
    draw([business.review, business.lead], () => {
      node.hidden = !business.lead;
      box.checked = runsOnItsOwn(business);
      if (business.review?.on) endQuestion();
      fill(
        lately,
        box.checked && [nextReview, lastReview].map((words) => h('p.panel-row-line', () => words(business))),
      );
    });
  }
  update();
  return { node, update };
}

export function reviewRow(business: BusinessStanding, onSaved: () => void) {
  const standing = h('span.biz-review-state');
  const control = button('ghost', undefined, () => {
    if (business.review?.on) return save({ on: false });
    // also turns `autonomous` off, because the question promises that the review asks the owner first
    ask(
      () => t('biz_review_hint', { name: leadName(business) }),
      () => t('biz_review_start'),
      { autonomous: false },
    );
  });
  const node = h('.biz-review', { dataset: { writeRow: '' } }, standing, control);
  const { save, ask, endQuestion } = reviewSaver(business, node, control, onSaved);
  const draw = whenDifferent();

  function update() {
    const isOn = Boolean(business.review?.on);
    draw([business.review, business.lead], () => {
      node.hidden = !business.lead;
      if (isOn) endQuestion();
      standing.classList.toggle('on', isOn);
      localize(standing, () => (isOn ? nextReview(business) : t('biz_review_off')));
      localize(control, () => t(isOn ? 'biz_review_stop' : 'biz_review_start'));
    });
  }
  return { node, update };
}

/** Starts, stops and changes a business's daily review. `box` shows the question before a start, and failures. */
function reviewSaver(
  business: BusinessStanding,
  box: HTMLElement,
  control: HTMLElement,
  onSaved: () => void,
) {
  let question: HTMLElement | undefined;

  async function send(review: ReviewChanges) {
    Object.assign(business, await qv2.businessFileSave(business.id, { review }));
    endQuestion();
    onSaved();
  }

  function ask(sentence: Words, confirm: Words, { autonomous }: ReviewChanges) {
    if (question) return;
    const yes = busyButton('primary', confirm, () =>
      save({
        on: true,
        autonomous,
        timezone: localTimeZone(),
        language: lookupLanguage(),
      }),
    );
    const why = h('p', sentence);
    yes.ariaDescribedByElements = [why];
    const no = button('', () => t('cancel'), endQuestion);
    question = box.appendChild(h('.biz-question', why, no, yes));
    yes.focus();
  }

  function endQuestion() {
    if (question?.contains(document.activeElement)) control.focus({ preventScroll: true });
    question?.remove();
    question = undefined;
  }

  const save = (review: ReviewChanges) => oneWrite(control, () => send(review), { marks: false });
  return { save, ask, endQuestion };
}

const leadName = ({ lead }: BusinessStanding) => inOwnDirection(plainAgentName(lead?.name ?? ''));

const reviewTime = {
  weekday: 'short',
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
} as const;

const nextReview = ({ review }: BusinessStanding) =>
  t('biz_review_next', { when: serverMs(review?.next_at) ? fmtDate(review?.next_at, reviewTime) : '' });

function lastReview(business: BusinessStanding) {
  const { said, last_at } = business.review ?? {};
  const what = shortened(reviewWords(business), 220);
  if (what) return t('biz_auto_last', { when: relTime(said?.at), what: inOwnDirection(what) });
  return last_at ? t('biz_auto_last_quiet', { when: relTime(last_at) }) : t('biz_auto_never');
}
