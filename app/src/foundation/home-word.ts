import { homedir } from 'node:os';

const HOME = /^(~|\$HOME|\$\{HOME\}|%USERPROFILE%|\$env:USERPROFILE)(?=[\\/]|$)/i;

/** A word of a command line as the shell hands it over where it begins with the owner's home folder. */
export const withHome = (word: string) => word.replace(HOME, () => homedir());
