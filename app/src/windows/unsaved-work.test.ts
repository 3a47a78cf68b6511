import { beforeEach, expect, test, vi } from 'vitest';
import { windowMessages } from '../foundation/event-hub.ts';
import { makeShellInMemory } from '../shell/in-memory.ts';
import { useShell } from '../shell/index.ts';
import {
  hearEnding,
  noteUnsavedWork,
  quitApp,
  saveDraftsBeforeEnd,
  type EndingAnswer,
} from './unsaved-work.ts';

let shell: ReturnType<typeof makeShellInMemory>;
let page: (how: { asks: boolean }) => void;
windowMessages.listen((channel, [how]) => channel === 'app:ending' && page(how as { asks: boolean }));

beforeEach(() => {
  vi.useFakeTimers();
  useShell((shell = makeShellInMemory()));
  noteUnsavedWork(true);
});

const answering =
  (...answers: EndingAnswer[]) =>
  () =>
    answers.forEach((one) => hearEnding(one));

test('the app ends when the owner lets go, or when the page says nothing at all', async () => {
  page = answering('heard', 'stay');
  await quitApp();
  expect(shell.app.exitCode).toBeUndefined();

  page = answering('heard');
  const quitting = quitApp();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shell.app.exitCode).toBeUndefined();
  hearEnding('end');
  await quitting;
  expect(shell.app.exitCode).toBe(0);

  useShell((shell = makeShellInMemory()));
  page = () => {};
  void quitApp();
  await vi.advanceTimersByTimeAsync(3000);
  expect(shell.app.exitCode).toBe(0);
});

test('“Quit” that was pressed twice before the page reacted waits for the owner’s decision', async () => {
  page = () => {};
  void quitApp();
  page = answering('heard');
  void quitApp();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shell.app.exitCode).toBeUndefined();
});

test('a signal asks nobody, and gives a draft two seconds', async () => {
  const asked: boolean[] = [];
  page = ({ asks }) => {
    asked.push(asks);
    hearEnding('heard');
  };
  const cancel = vi.fn();
  saveDraftsBeforeEnd({ cancel });
  await vi.advanceTimersByTimeAsync(1900);
  expect([asked, cancel.mock.calls.length, shell.app.exitCode]).toEqual([[false], 1, undefined]);
  await vi.advanceTimersByTimeAsync(100);
  expect(shell.app.exitCode).toBe(0);
});
