// Reads documents, such as Word files and tables, so that the main window can draw them.
import { documentReader } from '../pages/documents/read-document.ts';
import { readFile } from '../screen-bridges/artifacts.ts';
import { answer } from './registry.ts';

export function registerDocumentChannels() {
  const documents = documentReader(readFile);
  answer('preview:doc', (url, name) => documents.open(String(url ?? ''), String(name ?? '')));
}
