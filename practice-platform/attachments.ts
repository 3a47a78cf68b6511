// Files that are handed to an agent. The hosted platform reads them; this one only says what it was given.
import type { Accounts } from './accounts.ts';
import { Refusal, type Routes } from './routes.ts';

export function attachments({ accountOf }: Accounts): Routes {
  return {
    'POST /api/agents/{agent}/attach': (call) => {
      accountOf(call);
      const { file, purpose } = call.body;
      if (!(file instanceof File)) throw new Refusal(422, 'An attachment needs a file');
      const what = purpose === 'screen' ? "A picture of the owner's screen" : `The file ${file.name}`;
      return { body: { text: `${what} (${file.type}, ${file.size} bytes).` } };
    },
  };
}
