import { access } from 'node:fs/promises';
import { textOrJson } from '../../foundation/outside-values.ts';
import { isWebAddress } from '../../shared/web-address.ts';
import { shell } from '../../shell/index.ts';
import { absolutePath, placeToOpen, type KindRow } from '../kind-row.ts';

export const openUrl: KindRow = {
  keys: () => ['shell'],
  request: ({ payload }) => ({ url: textOrJson(payload.url) }),
  subject: ({ request }) => request.url ?? '',
  async execute({ request: { url = '' } }) {
    if (!isWebAddress(url)) throw new Error('only http(s) URLs can be opened');
    await shell.desktop.openAddress(url);
    return { opened: url };
  },
};

export const openPath: KindRow = {
  keys: () => ['shell'],
  request: ({ payload }) => ({ path: absolutePath(payload.path) }),
  async execute(allowed) {
    const { path = '' } = allowed.request;
    await access(placeToOpen(allowed)); // throws if the file is missing: the desktop might take its name for a program
    await shell.desktop.openPath(path);
    return { opened: path };
  },
};
