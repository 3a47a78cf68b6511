// Reference pictures that owners uploaded to the graphics studio. The areas of the practice platform get them by
// `shared(openReferences)`.
import { randomUUID } from 'node:crypto';
import { Refusal, type Call, type Reply } from '../server/routes.ts';

export function openReferences() {
  const kept = new Map<string, { owner: string; dataUrl: string }>();
  return {
    async keep(owner: string, { body }: Call): Promise<Reply> {
      const { file } = body;
      if (!(file instanceof File)) throw new Refusal(422, 'The picture is missing');
      const id = randomUUID();
      const bytes = Buffer.from(await file.arrayBuffer());
      kept.set(id, { owner, dataUrl: `data:${file.type};base64,${bytes.toString('base64')}` });
      return { body: { id, url: `/api/slideshow-automations/reference-assets/${id}` } };
    },
    dataOf: (owner: string) =>
      Object.fromEntries([...kept].flatMap(([id, one]) => (one.owner === owner ? [[id, one.dataUrl]] : []))),
    reply(owner: string, { ids }: Call): Reply {
      const one = kept.get(ids.id ?? '');
      if (one?.owner !== owner) return { status: 404 };
      const [, type = '', data = ''] = /^data:([^;]*);base64,(.*)$/s.exec(one.dataUrl) ?? [];
      return { headers: { 'content-type': type }, body: Buffer.from(data, 'base64') };
    },
  };
}
