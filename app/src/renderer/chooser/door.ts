import { chooserChannel, type ChooserDoor } from '../../shared/chooser.ts';

type Ask = <Name extends keyof ChooserDoor>(
  name: Name,
  ...values: Parameters<ChooserDoor[Name]>
) => ReturnType<ChooserDoor[Name]>;

/** This page's only way to the main process. */
export const ask: Ask = Reflect.get(globalThis, chooserChannel);
