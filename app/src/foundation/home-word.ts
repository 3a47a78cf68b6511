import { homedir } from 'node:os';

const HOME = /^(~|\$HOME|\$\{HOME\}|%USERPROFILE%|\$env:USERPROFILE)(?=[\\/]|$)/i;

/** A path or a word of a command line with the home folder in place of its sign, as a shell hands it over. */
export const withHome = (word: string) => word.replace(HOME, () => homedir());
