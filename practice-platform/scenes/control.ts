// Scenes (scripts that an agent plays) that control a browser of their own, or the owner's computer. Each step depends
// on the last snapshot, which describes what is on the page or screen.
import { randomUUID } from 'node:crypto';
import { whyNot, type OwnersComputer, type Script } from '../agents/script.ts';
import { orderSite } from '../pages/order-site.ts';

interface Look {
  snapshot_id: string;
  title: string;
  text: string;
  elements: { i: number; role: string; text: string; password?: true }[];
  ui_elements?: true;
  front_window?: { title: string };
}

/** How many times at most an agent looks again for a form, or for a page's text. */
const PATIENCE = 10;

/** Thrown when the owner has stopped the session, or a step failed. */
class Ended extends Error {}

type Step = <Result = object>(op: string, fields?: object) => Promise<Result>;

/** Runs `errand` in a session, and ends the session even if the errand fails. */
const inSession = (
  mode: 'browser' | 'computer',
  goal: string,
  errand: (step: Step, task: Parameters<Script>[0]) => Promise<string>,
): Script =>
  async function* (task) {
    const { computer } = task;
    if (!computer.can('control_session')) return yield { say: 'The app on your computer can’t do this yet.' };
    const session_id = randomUUID();
    const started = await computer.ask('control_session', { session_id, mode, goal, minutes: 5 });
    if (started.status !== 'completed') return yield { say: `I didn’t start. ${whyNot(started)}` };
    try {
      yield { say: await errand(stepOf(computer, session_id), task) };
    } catch (failure) {
      if (!(failure instanceof Ended)) throw failure;
      yield { say: `I stopped. ${failure.message}` };
    } finally {
      await computer.ask('control_end', { session_id, reason: 'done' });
    }
  };

const stepOf =
  (computer: OwnersComputer, session_id: string): Step =>
  async <Result>(op: string, fields: object = {}) => {
    const outcome = await computer.ask('control_step', { session_id, op, ...fields });
    if (outcome.status !== 'completed') throw new Ended(whyNot(outcome));
    return outcome.result as Result;
  };

/** Signs in to the mill's site and places an order, with the message as its note. */
export const order = (): Script =>
  inSession('browser', 'Order flour from the mill', async (step, { message, platform }) => {
    let look: Look;
    async function see() {
      look = await step<Look>('snapshot');
      for (let tries = 0; tries < PATIENCE && !look.text; tries++) {
        await step('wait'); // the page may still be loading
        look = await step<Look>('snapshot');
      }
      return look;
    }
    async function use(text: string, fields?: object) {
      const element = look.elements.find((one) => one.text.startsWith(text));
      if (!element) throw new Ended(`There is no “${text}” on the page “${look.title}”.`);
      const { i: element_index } = element;
      await step(fields ? 'type_element' : 'click_element', {
        element_index,
        snapshot_id: look.snapshot_id,
        ...fields,
      });
    }
    await step('navigate', { url: `${platform}${orderSite.path}/new` });
    await see();
    if (look!.title.startsWith('Sign in')) {
      await use('Email', { text: orderSite.email });
      await use('Password', { text: orderSite.password, submit: true });
      await see();
    }
    await step('scroll', { amount: -600 });
    await step('scroll', { amount: 600 });
    await see();
    await use('Customer', { text: 'Dana’s bakery' });
    await use('Flour', { text: 'Spelt flour' });
    await use('Note', { text: message });
    await use('Place order');
    const { text } = await see();
    await step('back');
    return `The mill’s site says: ${text}`;
  });

/** Writes the message into the first text field of the active window. */
export const type = (): Script =>
  inSession('computer', 'Fill in the form that’s open', async (step, { message }) => {
    const fieldOf = ({ elements }: Look) =>
      elements.find(({ role, password }) => /text|entry|edit/i.test(role) && !password);
    let look = await step<Look>('snapshot');
    // first the owner has to switch from the conversation to the form
    for (let tries = 0; tries < PATIENCE && !fieldOf(look); tries++) {
      await step('wait');
      look = await step<Look>('snapshot');
    }
    const field = fieldOf(look);
    if (!field) return 'I can see your screen, but no text field in the window in front.';
    const { i: element_index } = field;
    const { snapshot_id } = look;
    const clicked = await step<{ done: boolean; detail?: string }>('click_element', {
      element_index,
      snapshot_id,
    });
    if (!clicked.done) return `The screen has changed: ${clicked.detail}.`;
    const { typed, code, detail } = await step<Record<string, string>>('type', { text: message });
    if (code) return `I stopped: ${detail}`;
    return `I typed your message into “${look.front_window?.title}” (check: ${typed}).`;
  });
