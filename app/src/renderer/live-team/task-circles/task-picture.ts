// Finds the first picture in a task's answer.
import { mediaKind, ownPath, platformRel } from '../deliverables/addresses.ts';
import { ownUrl } from '../deliverables/own-files.ts';
import { listIn } from '../live-model/records.ts';
import { Live } from '../page/routes.ts';
import { str } from '../page/text.ts';
import type { Circle } from './circles.ts';

/** A promise for the end of the last search: circles search one after the other. */
let queue: Promise<unknown> = Promise.resolve();

/** Address of the first picture in the task's answer; empty if there is none. */
export function taskPicture(circle: Circle): Promise<string> {
  const found = queue.then(() => find(circle)).catch(() => '');
  queue = found;
  return found;
}

async function find({ mission, agentId, convId }: Circle): Promise<string> {
  let text = mission?.answer?.content;
  if (!text && convId) {
    const messages = listIn(await Live.messages(agentId, convId), 'messages');
    text = str(messages.findLast(({ role, content }) => role === 'assistant' && str(content))?.content);
  }
  for (const [address] of (text ?? '').matchAll(/(?:https?:\/\/|\/api\/)[^\s)<>"'\]]+/g)) {
    const plain = address.replace(/[.,;:!*_]+$/, '');
    if (mediaKind(plain) !== 'image') continue;
    const own = ownPath(plain);
    const shown = own ? await ownUrl(own).catch(() => '') : platformRel(plain);
    if (shown) return shown;
  }
  return '';
}
