// Pictures, clips and files behind the session, the list of what agents made, and files that anybody may fetch.
import type { Accounts } from '../accounts.ts';
import { timeNow, type Call, type Routes } from '../routes.ts';
import type { Server } from '../server.ts';
import { sampleFile } from './sample-files.ts';

export function privateMedia({ address, secondAddress }: Server, { accountOf }: Accounts): Routes {
  const file = ({ ids, headers }: Call) =>
    sampleFile(ids.name ?? '', secondAddress.endsWith(`/${headers.host}`) ? address : secondAddress);
  const privateFile = (call: Call) => {
    accountOf(call);
    return file(call);
  };

  const ts = timeNow();
  const artifacts = [
    {
      ts,
      kind: 'document',
      title: 'Price list',
      url: '/api/agents/files/Price%20list.pdf',
      tool: 'write_document',
    },
    {
      ts,
      kind: 'image',
      title: 'Shop window',
      url: '/api/agent-media/shop-window.png',
      tool: 'make_picture',
    },
    { ts, title: 'Notes from the supplier', url: `${secondAddress}/practice/files/notes.txt` },
  ];

  return {
    'GET /api/uploads/{name*}': privateFile,
    'GET /api/agent-media/{name*}': privateFile,
    'GET /api/agents/files/{name*}': privateFile,
    'GET /practice/files/{name}': file,
    'GET /api/agent-artifacts': (call) => {
      accountOf(call);
      return { body: { artifacts } };
    },
  };
}
