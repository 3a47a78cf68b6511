import { homedir } from 'node:os';

const HOME = /^(~|\$HOME|\$\{HOME\}|%USERPROFILE%|\$env:USERPROFILE)(?=[\\/]|$)/i;

/** Replaces "~", "$HOME" or the like at the beginning of a path by the home folder, as a shell does. */
export const withHome = (word: string) => word.replace(HOME, () => homedir());
