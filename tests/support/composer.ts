// Files, pastes and sound that an owner gives to the composer, for journeys and pictures.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { findBrowser } from '../../app/src/shell/browser/find-browser.mjs';
import type { PracticeApp } from './practice-app.ts';
import type { PracticeComputer } from './practice-computer.ts';

type App = Pick<PracticeApp, 'page'>;

interface SampleFile {
  name: string;
  /** The file's size. A file whose name ends in ".png" gets a small picture instead. */
  bytes?: number;
}

/** The data of a drag or a paste. */
export function carried({ page }: App, files: SampleFile[], text = '') {
  return page.evaluateHandle(
    async ({ files, text }) => {
      const data = new DataTransfer();
      if (text) data.setData('text/plain', text);
      for (const { name, bytes = 100 } of files) {
        const canvas = new OffscreenCanvas(64, 64);
        const pen = canvas.getContext('2d')!;
        Object.assign(pen, { fillStyle: 'burlywood' }).fillRect(0, 0, 64, 64);
        Object.assign(pen, { fillStyle: 'sienna' }).fillRect(12, 24, 40, 24);
        const content = name.endsWith('.png')
          ? await canvas.convertToBlob()
          : new Blob([new Uint8Array(bytes)], { type: 'text/plain' });
        data.items.add(new File([content], name, { type: content.type }));
      }
      return data;
    },
    { files, text },
  );
}

export async function drop(app: App, files: SampleFile[]) {
  await app.page.dispatchEvent('#messages', 'drop', { dataTransfer: await carried(app, files) });
}

export async function paste(app: App, files: SampleFile[], text = '') {
  await app.page
    .locator('#input')
    .evaluate(
      (box, clipboardData) =>
        box.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })),
      await carried(app, files, text),
    );
}

/** Environment for an app whose browser has a pretend microphone that hums. */
export function withMicrophone({ home }: PracticeComputer, moreSwitches = '') {
  const program = join(home, 'browser-with-microphone');
  const script = `#!/bin/sh\nexec '${findBrowser()}' --use-fake-device-for-media-stream ${moreSwitches} "$@"\n`;
  writeFileSync(program, script, { mode: 0o755 });
  return { QV_BROWSER: program };
}

/** Resolves with a function that tells whether any microphone stream opened from now on is still live. */
export async function watchMicrophone(page: Page) {
  await page.evaluate(`{
    const get = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    window.heard = [];
    navigator.mediaDevices.getUserMedia = async (wanted) => { const s = await get(wanted); heard.push(s); return s; };
  }`);
  return () =>
    page.evaluate(`heard.some((stream) => stream.getTracks().some((track) => track.readyState === 'live'))`);
}

/** Requests that the composer makes by itself. Its bench counts them. */
export const ofComposer = /\/(model-choice|usage|common-actions|connections-overview)$/;
