// The contents of an app: its files, the conversation that built it, and a version from before each change.
import { randomUUID } from 'node:crypto';
import { html, Markup } from '../server/page.ts';
import { timeAt, type Reply } from '../server/routes.ts';
import type { App } from './app-store.ts';

/** File contents by path. */
export type Files = Map<string, string>;

export interface BuildMessage {
  role: 'user' | 'assistant';
  content: string;
  display_prompt?: string;
}

export interface Version {
  snapshot_id: string;
  message_index: number;
  timestamp: string;
  summary: string;
  files: Files;
  messages: BuildMessage[];
}

export interface Contents {
  files: Files;
  messages: BuildMessage[];
  /** Newest first. */
  versions: Version[];
  published?: { version: number; files: Files };
}

/** Saves the app's files and conversation as a version. Call it just before every change. */
export function saveVersion(contents: Contents, summary: string, at = Date.now()): Version {
  const version: Version = {
    snapshot_id: randomUUID(),
    message_index: contents.messages.length,
    timestamp: timeAt(at),
    summary,
    files: new Map(contents.files),
    messages: [...contents.messages],
  };
  contents.versions.unshift(version);
  return version;
}

export function bringBack(contents: Contents, { files, messages }: Pick<Version, 'files' | 'messages'>) {
  contents.files = new Map(files);
  contents.messages = [...messages];
}

/** Draws the start page from the app's files: the markup that "pages/Home.jsx" returns, with the app's stylesheet. */
export function drawnApp({ name, id }: App, files: Files): Reply {
  const home = files.get('pages/Home.jsx') ?? '';
  const [, markup = ''] = /return \(\n(.*)\n\s*\);/s.exec(home) ?? [];
  const { text } = html`<!doctype html>
    <html lang="en">
      <meta charset="utf-8" />
      <meta name="viewport" content="width=device-width" />
      <link rel="icon" href="data:," />
      <title>${name ?? id}</title>
      <style>
        ${new Markup(files.get('styles.css') ?? '')}
      </style>
      ${new Markup(markup.replaceAll('className=', 'class='))}
    </html>`;
  return { headers: { 'content-type': 'text/html; charset=utf-8' }, body: text };
}
