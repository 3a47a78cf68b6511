import { chooserChannel, type ChooserDoor } from '../../shared/chooser.ts';

type Ask = <Name extends keyof ChooserDoor>(
  name: Name,
  ...values: Parameters<ChooserDoor[Name]>
) => ReturnType<ChooserDoor[Name]>;

/** Calls the main process. This page has no other way to reach the main process. */
export const ask: Ask = Reflect.get(globalThis, chooserChannel);
