// A grey suggestion after the text of any text box. Tab accepts it, any other key removes it.
import './suggestions.css';
import { el } from '../../../../shared/element.ts';
import { isComposing } from '../../../../shared/keys.ts';
import { qv2OfOpenBusiness } from '../../../ground/businesses/index.ts';
import { makeGhostLayer } from './ghost-layer.ts';

interface GhostOptions {
  agentId?(): string;
  /** The last turns of the conversation, oldest first. */
  recent?(): { role: string; content: string }[];
  lang?(): string;
  surface?: '' | 'core';
  wrapClass?: string;
  /** How high the box may grow to show a suggestion. */
  maxHeight?: number;
  afterAccept?(box: HTMLTextAreaElement): void;
  /** A signal that is aborted when the view with the text box is removed. */
  signal?: AbortSignal;
  /** For a box whose keys several features use: gets our key handler, which returns true for a key that it has used. */
  takeKeys?(handle: (event: KeyboardEvent) => boolean): void;
}

interface GhostHandle {
  /** Removes the suggestion and cancels one that is still to come. */
  clear(): void;
  /** Call this after code has changed the text of the box. */
  dropIfStale(): void;
  /** Suggests the owner's next message if the box is empty after an agent's answer, once for each answer. */
  askNext(): void;
  element: HTMLElement;
}

const pauseAfterTyping = 450;
const pauseAfterAnswer = 900;
const longestAsked = 1500;
const quietKeys = new Set(
  'Shift Control Alt Meta CapsLock AltGraph Fn OS Dead Process Unidentified'.split(' '),
);

/** Adds suggestions to a text box. Undefined if the box already has suggestions or isn't on the page. */
export function attachComposerGhost(
  box: HTMLTextAreaElement,
  options: GhostOptions = {},
): GhostHandle | undefined {
  if (box.dataset.ghost || !box.parentElement) return undefined;
  const { agentId = () => '', recent = () => [], lang = () => 'en', surface = '' } = options;
  const element = el('div', `composer-input-wrap ${options.wrapClass ?? ''}`.trim());
  box.dataset.ghost = '1';
  box.replaceWith(element);
  element.append(box);
  const layer = makeGhostLayer(element, box, options.maxHeight ?? 190);

  /** The latest request for a suggestion, kept from the pause before the request until its suggestion is removed. */
  let asked: { text: string; pause: ReturnType<typeof setTimeout>; suggestion?: string } | undefined;
  let lastAnswer = '';
  let accepting = false;

  const paint = () => layer.show(document.activeElement === box ? (asked?.suggestion ?? '') : '');

  function clear() {
    if (!asked) return;
    clearTimeout(asked.pause);
    asked = undefined;
    paint();
  }

  function askAfter(pauseMs: number) {
    clear();
    const [text, agent] = [box.value, agentId()];
    if (!agent) return;
    const question: typeof asked = { text, pause: setTimeout(ask, pauseMs) };
    asked = question;

    async function ask() {
      const answer = await qv2OfOpenBusiness()
        .composerSuggest(agent, text, lang(), recent(), surface)
        .catch(() => undefined);
      const first: unknown = answer?.suggestions?.[0];
      if (!asked || asked !== question || box.value !== text || agentId() !== agent) return;
      asked.suggestion = typeof first === 'string' ? first.replaceAll('\n', ' ') : '';
      paint();
    }
  }

  function askNext() {
    const last = recent().at(-1);
    if (last?.role !== 'assistant' || box.value) return;
    const answer = `${agentId()}|${last.content.slice(0, 80)}`;
    if (answer === lastAnswer) return;
    lastAnswer = answer;
    askAfter(pauseAfterAnswer);
  }

  function onInput(event: Event) {
    clear();
    const { value, selectionStart } = box;
    const pasted = event instanceof InputEvent && event.inputType === 'insertFromPaste';
    if (accepting || pasted || selectionStart < value.length) return;
    if (value.trim() && value.length <= longestAsked && !value.endsWith('\n')) askAfter(pauseAfterTyping);
  }

  function handleKey(event: KeyboardEvent): boolean {
    const { key, shiftKey, ctrlKey, altKey, metaKey } = event;
    const suggestion = asked?.suggestion;
    if (key === 'Enter' && !shiftKey) clear();
    if (!suggestion || quietKeys.has(key)) return false;
    clear();
    if (key === 'Escape') event.stopPropagation();
    if (key !== 'Tab' || shiftKey || ctrlKey || altKey || metaKey) return false;
    accept(suggestion);
    return true;
  }

  function accept(suggestion: string) {
    box.setRangeText(suggestion, box.value.length, box.value.length, 'end');
    accepting = true;
    box.dispatchEvent(new Event('input', { bubbles: true }));
    accepting = false;
    box.scrollTop = box.scrollHeight;
    options.afterAccept?.(box);
  }

  function takeKeysFirst(handle: typeof handleKey) {
    const onKey = (event: KeyboardEvent) => {
      if (isComposing(event) || !handle(event)) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    box.addEventListener('keydown', onKey, { capture: true });
  }

  (options.takeKeys ?? takeKeysFirst)(handleKey);
  box.addEventListener('input', onInput);
  box.addEventListener('paste', clear);
  for (const name of ['focus', 'blur']) box.addEventListener(name, paint);
  window.addEventListener('desktop-language-change', clear, { signal: options.signal });

  return { clear, dropIfStale: () => void (asked?.text === box.value || clear()), askNext, element };
}
