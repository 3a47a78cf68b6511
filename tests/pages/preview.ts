// Links in a reply, and what they open beside the conversation.
import { documentPath, type DocumentName } from '../../practice-platform/documents/index.ts';
import type { PracticeApp } from '../support/practice-app.ts';
import { openWritten } from '../support/written-conversation.ts';

type App = Pick<PracticeApp, 'page' | 'platform' | 'mainView'>;

/** Opens a conversation whose reply has these links, by their labels. An address without a host is on the platform. */
export function offerLinks(app: App, links: Record<string, string>) {
  const lines = Object.entries(links).map(
    ([label, address]) => `- [${label}](${new URL(address, app.platform.address).href})`,
  );
  return openWritten(app, [['Here is what I made:', '', ...lines].join('\n')]);
}

export const documentLinks = (names: DocumentName[]) =>
  Object.fromEntries(names.map((name) => [name, documentPath(name)]));

export const follow = ({ page }: App, label: string) =>
  page.locator('#messages').getByRole('link', { name: label, exact: true }).click();

/** Resolves once the document is shown, or a card in place of a document that can't be shown. */
export async function followToDocument(app: App, label: string) {
  await follow(app, label);
  await documentRead(app);
}

/** The app may take 20 s to read a file, longer than a test usually waits. */
export const documentRead = ({ page }: App) =>
  page.locator('.doc-view:not(.loading)').waitFor({ timeout: 30_000 });
