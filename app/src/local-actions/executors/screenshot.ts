/** Takes a screenshot, which the platform describes to the agent. If that fails, the picture is saved for the owner. */
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { cut } from '../../shared/cut.ts';
import { shell } from '../../shell/index.ts';
import { displayList, type Display } from '../display-list.ts';
import { MAX_TEXT_RESULT, type KindRow } from '../kind-row.ts';
import type { OutboxAction } from '../outbox-action.ts';
import { describePicture } from './picture-description.ts';

interface Target {
  /** Missing if the displays can't be listed. */
  display?: Display;
  count: number;
  /** The index that the agent asked for. */
  asked?: number;
}

export const screenshot: KindRow = {
  keys: () => ['screen'],

  subject({ action }) {
    const target = targetOf(action);
    return missingDisplay(target) ?? (target.count > 1 ? labelOf(target) : '');
  },

  async execute({ action, signal }) {
    const target = targetOf(action);
    const jpeg = await capture(target);
    signal.throwIfAborted();
    const facts = {
      display_index: target.display?.index ?? 0,
      display_count: Math.max(target.count, 1),
      observed_at: new Date().toISOString(),
    };

    const caption = `Screenshot of the owner's screen (${labelOf(target)}), taken by the desktop app at their approval.`;
    const description = await describePicture(
      action.agent_id,
      { name: 'screenshot.jpg', jpeg, caption },
      signal,
    );
    if (description) return { description: cut(description, MAX_TEXT_RESULT), captured: true, ...facts };

    signal.throwIfAborted();
    const saved_path = await saveInPictures(jpeg);
    return {
      captured: false,
      image_unavailable: true,
      saved_path,
      ...facts,
      note: "The picture was saved on the owner's computer, but it could not be read: you have NOT seen this screen. Do not describe it. Say the screenshot could not be processed, or try again.",
      _local: { saved_path },
    };
  },
};

function targetOf({ payload }: OutboxAction): Target {
  const displays = displayList();
  const asked = Number.isInteger(payload.display_index) ? Number(payload.display_index) : undefined;
  const usual = displays.find(({ primary }) => primary) ?? displays[0];
  return { display: asked === undefined ? usual : displays[asked], count: displays.length, asked };
}

function missingDisplay({ display, count, asked }: Target): string | undefined {
  if (display || !count) return undefined;
  return `this computer has ${count} display(s); display_index ${asked} does not exist`;
}

function labelOf({ display, count }: Target): string {
  if (!display) return 'the screen';
  return `display ${display.index + 1} of ${count}${display.primary ? ' (primary)' : ''}`;
}

async function capture(target: Target): Promise<Buffer> {
  const missing = missingDisplay(target);
  if (missing) throw new Error(missing);
  const pictures = await shell.desktop.screens.pictures({ maxWidth: 1280, maxHeight: 800, jpegQuality: 72 });
  const theOnlyScreen = target.count <= 1 && pictures.length === 1 ? pictures[0] : undefined;
  const picture = pictures.find(({ displayId }) => displayId === target.display?.id) ?? theOnlyScreen;
  if (picture?.bytes.length) return picture.bytes;
  throw new Error(
    target.asked === undefined
      ? 'no screen available (capture returned nothing)'
      : `display ${target.asked} could not be captured`,
  );
}

async function saveInPictures(jpeg: Buffer): Promise<string> {
  const folder = join(shell.app.folder('pictures'), 'Zevovozo');
  const file = join(folder, `screenshot-${Date.now()}.jpg`);
  await mkdir(folder, { recursive: true });
  await writeFile(file, jpeg, { flag: 'wx' });
  return file;
}
