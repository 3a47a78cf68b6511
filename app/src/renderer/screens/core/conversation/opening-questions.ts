// The questions that agents ask before they build something. The answers go out as an ordinary message of the owner.
import { openCopy, type WorkingCopy } from '../../../controls/working-copy.ts';
import { onEnter } from '../../../shared/keys.ts';
import { fill, h, type ScreenContext } from '../../host/index.ts';
import type { Question } from '../routes.ts';
import { plain } from '../text.ts';
import { t } from '../words.ts';

interface Asked extends Question {
  picked: string[];
  own: string;
}

interface Around {
  /** Resolves to false if the text wasn't sent. */
  say(text: string): Promise<boolean>;
  shown(): void;
  copyOf: ScreenContext['copyOf'];
}

export function openingQuestions(node: HTMLElement, { say, shown, copyOf }: Around) {
  let asked: Asked[] = [];
  /** Keeps what the owner has answered so far. */
  let copy: WorkingCopy<{ answers: Pick<Asked, 'picked' | 'own'>[] }> | undefined;

  function show(list: Question[]) {
    asked = list
      .map(({ question, many, options }) => ({
        question: plain(question),
        many,
        options: options.map(plain).filter(Boolean),
        picked: [],
        own: '',
      }))
      .filter(({ question }) => question);
    if (!asked.length) return void fill(node);
    const place = { ...copyOf('answers', asked.map(({ question }) => question).join()), isRecord: false };
    const answers = () => asked.map(({ picked, own }) => ({ picked, own }));
    const own = openCopy(place, { answers: answers() });
    copy = own;
    for (const [at, answer] of own.value().answers.entries()) Object.assign(asked[at]!, answer);

    const go = h(
      'button.primary',
      { type: 'button', disabled: !answersTo(asked), onclick: answer },
      t('askGo'),
    );
    const alone = h('button', { type: 'button', onclick: () => tell(t('askAloneSay')) }, t('askAlone'));
    function changed() {
      go.disabled = !answersTo(asked);
      own.change({ answers: answers() });
    }
    fill(
      node,
      asked.map((one) => drawQuestion(one, changed, () => go.click())),
      h('div.core-choices', go, alone),
    );
    shown();
  }

  function answer() {
    const words = answersTo(asked);
    if (words) void tell(words);
  }

  const tell = (words: string) =>
    copy?.send(async () => {
      const own = copy;
      if (await say(words)) own?.end();
    });

  return {
    show,
    isOpen: () => asked.length > 0,
    /** Hides the questions, and returns a function that shows them again. */
    putAside() {
      const [before, nodes] = [asked, [...node.childNodes]];
      asked = [];
      fill(node);
      return () => {
        if (asked.length) return;
        asked = before;
        node.replaceChildren(...nodes);
      };
    },
  };
}

/** The answers as one message; empty while no question is answered. */
function answersTo(asked: Pick<Asked, 'question' | 'picked' | 'own'>[]): string {
  const lines = asked.flatMap(({ question, picked, own }) => {
    const answer = [...picked, own.trim()].filter(Boolean).join(', ');
    return answer ? `${question} ${answer}` : [];
  });
  const isPartial = lines.length > 0 && lines.length < asked.length;
  return [...lines, ...(isPartial ? [t('askRest')] : [])].join('\n');
}

function drawQuestion(one: Asked, changed: () => unknown, send: () => void) {
  const options = one.options.map((option) =>
    h(
      'button',
      {
        type: 'button',
        dir: 'auto',
        ariaPressed: String(one.picked.includes(option)),
        onclick: () => pick(option),
      },
      option,
    ),
  );
  function pick(option: string) {
    const isPicked = one.picked.includes(option);
    const others = one.many ? one.picked.filter((other) => other !== option) : [];
    one.picked = isPicked ? others : [...others, option];
    for (const [at, node] of options.entries())
      node.ariaPressed = String(one.picked.includes(one.options[at]!));
    changed();
  }
  const own = h('input', {
    type: 'text',
    maxLength: 400,
    dir: 'auto',
    value: one.own,
    placeholder: t('askOwn'),
    ariaLabel: `${one.question} ${t('askOwn')}`,
    oninput() {
      one.own = own.value;
      changed();
    },
    onkeydown: onEnter(send),
  });
  return h(
    'div.core-question',
    { role: 'group', ariaLabel: one.question },
    h('strong', { dir: 'auto' }, one.question),
    options.length ? h('div.core-options', options) : null,
    own,
  );
}
