// Lists of common programs that run other programs or scripts.

const names = (list: string): ReadonlySet<string> => new Set(list.split(/\s+/));

/** Programs that do what the next word says: a subcommand, or a script to run. */
export const MULTIPLEXERS =
  names(`npm pnpm yarn npx git python py pip node docker cargo dotnet go make gh kubectl
  bun bunx deno uv uvx pipx poetry podman perl ruby php lua rscript java osascript`);

/** Programs and shell words that run a script file or a command line. */
export const SHELLS = names('sh bash dash zsh ksh ash csh tcsh fish source . powershell pwsh');

/** Programs that run a script in their own language. */
export const INTERPRETERS = names('python py node tsx ts-node bun ruby perl php lua rscript');

/** Programs and shell words that are followed by another command. */
export const WRAPPERS =
  names(`env xargs exec eval command builtin time timeout nice ionice nohup setsid stdbuf watch
  flock chroot unshare taskset strace script busybox parallel sudo doas su runuser pkexec ssh caffeinate cmd start call wsl
  setpriv setarch linux nsenter prlimit chrt choom start-stop-daemon systemd-run dbus-run-session xvfb-run fakeroot valgrind
  tmux screen ssh-agent gpg-agent noglob nocorrect
  ! { if then elif else while until do trap function coproc`);

/** Programs that never run their arguments. */
export const READERS = names('echo grep egrep fgrep cat head tail wc ls cd pwd');

/** Programs with a subcommand that is followed by another command. */
export const RUNNING_WORDS =
  /^((npm|pnpm|yarn|bun) (exec|x|dlx)|(docker|podman|kubectl|uv|pipx|poetry) (run|exec)|deno eval|git (config|bisect|submodule))$/;

/** A program's name without folder, version and file ending: "python" for "/usr/bin/python3.12" and "Python.exe". */
export function programName(word: string): string {
  const file = word.split(/[\\/]/).at(-1) ?? '';
  return file.toLowerCase().replace(/(?<=[a-z])(\d[\d.]*?)?(\.(exe|cmd|bat))?$/, '');
}
