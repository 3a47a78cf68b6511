// Documents among the agents' files. Each is created on first use.
import type { Accounts } from '../accounts/accounts.ts';
import type { Routes } from '../server/routes.ts';
import { badDocuments } from './bad-documents.ts';
import { goodDocuments } from './good-documents.ts';

const builders = { ...goodDocuments, ...badDocuments };
const made = new Map<DocumentName, Buffer>();

export type DocumentName = keyof typeof builders;

export const documentNames = Object.keys(builders) as DocumentName[];

export const documentPath = (name: DocumentName) => `/api/agents/files/documents/${encodeURIComponent(name)}`;

export function practiceDocument(name: DocumentName): Buffer {
  const bytes = made.get(name) ?? Buffer.from(builders[name]());
  made.set(name, bytes);
  return bytes;
}

export function documentRoutes({ accountOf }: Accounts): Routes {
  return {
    'GET /api/agents/files/documents/{name}': (call) => {
      accountOf(call);
      const name = documentNames.find((one) => one === call.ids.name);
      if (!name) return { status: 404 };
      // the real platform's storage puts a prefix before the agent's own file name
      const stored = encodeURIComponent(`agent_code_${'0f'.repeat(16)}_${name}`);
      const headers = {
        'content-type': 'application/octet-stream',
        'content-disposition': `attachment; filename*=UTF-8''${stored}`,
      };
      return { headers, body: practiceDocument(name) };
    },
  };
}
