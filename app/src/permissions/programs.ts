// What is known of programs by their names. Like the guard it knows the usual ones, not all.

const names = (list: string): ReadonlySet<string> => new Set(list.split(/\s+/));

/** They do very different things by their second word. */
export const MULTIPLEXERS =
  names(`npm pnpm yarn npx git python py pip node docker cargo dotnet go make gh kubectl
  bun bunx deno uv uvx pipx poetry podman perl ruby php lua rscript java osascript`);

/** They run the script that their second word names, or a line that they are given. */
export const SHELLS = names('sh bash dash zsh ksh ash csh tcsh fish source . powershell pwsh');

/** The same with a script of their own language. */
export const INTERPRETERS = names('python py node tsx ts-node bun ruby perl php lua rscript');

/** The rest of their line is a command. */
export const WRAPPERS =
  names(`env xargs exec eval command builtin time timeout nice ionice nohup setsid stdbuf watch
  flock chroot unshare taskset strace script busybox parallel sudo doas su runuser pkexec ssh caffeinate cmd start call wsl
  setpriv setarch linux nsenter prlimit chrt choom start-stop-daemon systemd-run dbus-run-session xvfb-run fakeroot valgrind
  tmux screen ssh-agent gpg-agent noglob nocorrect
  ! { if then elif else while until do trap function coproc`);

/** Nothing that they are given ever runs. */
export const READERS = names('echo grep egrep fgrep cat head tail wc ls cd pwd');

/** A multiplexer's second words after which any command may follow. */
export const RUNNING_WORDS =
  /^((npm|pnpm|yarn|bun) (exec|x|dlx)|(docker|podman|kubectl|uv|pipx|poetry) (run|exec)|deno eval|git (config|bisect|submodule))$/;

/** "/usr/bin/python3.12" and "Python.exe" are "python". */
export function programName(word: string): string {
  const file = word.split(/[\\/]/).at(-1) ?? '';
  return file.toLowerCase().replace(/(?<=[a-z])(\d[\d.]*?)?(\.(exe|cmd|bat))?$/, '');
}
