// Text patterns of commands that can do lasting harm. They search the whole text, without splitting it into words.
import type { Finding, RiskId } from '../shared/records/permission.ts';
import {
  anywhere,
  beforeAnyPipe,
  inOneCommand,
  inOneStage,
  onOneLine,
  type Shape,
} from './command-shapes.ts';

const git = /\bgit\b/;
const databaseServer = /\b(mysql|mariadb|psql|sqlcmd|wrangler\s+d1)\b/;
/** SQL that deletes whole tables, such as at the beginning of a backup: reading that in replaces the present data. */
export const dropsData =
  /\b((drop\s+(table|database|schema)|truncate)\s+[^\s-]|delete\s+from\s+[\w.`]+\s*(;|["']|$))/i;
const writes =
  />|\s(-\w*o|--output\S*)[\s=]|\b(tee|cp|mv|ln|install|sed|rsync|patch|copy|move|(Copy|Move|New)-Item|(Set|Add)-Content|Out-File)\b/;
/** Files whose commands run automatically: at a login, on a schedule, when a shell starts or when git is used. */
const startFiles =
  /\.(bash(rc|_\w+)|profile|zsh(rc|env)|zprofile|zlogin|xprofile|xinitrc|xsession\w*)\b|\b(autostart|LaunchAgents|LaunchDaemons|cron\.\w+|systemd\/(user|system))\/|\.git\/hooks\/|\$PROFILE\b/;

export const RULES: Record<RiskId, Partial<Record<Finding['severity'], Shape[]>>> = {
  recursive_delete: {
    danger: [
      // "git rm" is harmless, since git can restore the files; on a line of its own, "rm" isn't part of the git command
      inOneCommand(
        /(?<!\bgit[ \t])\b(rm|rmdir|rd|del|erase)\b/,
        /\s(-[a-qs-z]*r[a-z]*f|-[a-eg-z]*f[a-z]*r|-[dfivx]*r[dfirvx]*\b|--re?\b|--recursive|\/s\b)/,
      ),
      inOneCommand(/\bfind\b/, /\s-(delete|(exec|ok)(dir)?\s+([\w/]*\/)?(rm|rmdir|unlink|shred))\b/),
      inOneStage(/\b(Remove-Item|ri|rm|del|erase|rd|rmdir)\b/, /-Rec[a-z]*\b/),
      anywhere(/\|\s*(&\s*)?(Remove-Item|ri|rm|del|erase|rd|rmdir|Remove-ItemProperty|Remove-CimInstance)\b/),
      onOneLine(/\|\s*(&\s*)?xargs\b/, /\b(rm|rmdir)\b/),
      anywhere(/\b(os\.removedirs|remove_tree|File::Path|rmtree)\b/),
      onOneLine(/\b(rm|rmdir)(Sync)?\s*\(/, /(\{\s*(force\s*:\s*true\s*,\s*)?)?recursive\s*:\s*true/),
      anywhere(/\b(rmdirSync|unlinkSync|os\.(remove|unlink))\s*\(/),
      onOneLine(/\bPath\(/, /\)\.unlink\s*\(/),
      anywhere(/\[\s*(System\.)?IO\.(Directory|DirectoryInfo|File)\s*\]::Delete\s*\(/),
      anywhere(/\.Delete\s*\(\s*\$?(true|1)\s*\)/),
      onOneLine(
        /\b(python\d?|node|ruby|perl|php|deno|bun)\b/,
        /\s-(c|e|eval)\b/,
        /\b(rm\s+-[a-z]*r|rmdir|unlink|rmtree|rmSync|remove_tree)\b/,
      ),
      onOneLine(/\brobocopy\b/, /\s\/(mir|purge|move)\b/),
      // emptying the recycle bin also deletes what a restore has removed
      anywhere(/\b(trash-empty|(gio\s+trash|gvfs-trash|ktrash\d?)\s[^\n;|&]*--empty|Clear-RecycleBin)\b/),
    ],
  },
  wipe_disk: {
    danger: [
      anywhere(
        /\bfsutil(\.exe)?\s+(file\s+setzerodata|volume\s+(dismount|allocationreport)|usn\s+deletejournal)/,
      ),
      anywhere(/\b(format(\.com)?\s+[a-z]:|cipher\s+\/w)/),
      anywhere(/\b(diskpart|mkfs|Clear-Disk|Format-Volume|Initialize-Disk)\b/),
      beforeAnyPipe(/\bdd\b/, /\bof=/),
    ],
  },
  delete_backups: {
    danger: [
      anywhere(/\b(vssadmin\s+delete\s+shadows|wbadmin\s+delete|wmic\s+shadowcopy\s+delete)/),
      onOneLine(/\bbcdedit\b/, /recoveryenabled\s+no/),
    ],
  },
  // no restore point holds the data of a database server
  delete_database: {
    danger: [
      onOneLine(databaseServer, dropsData),
      onOneLine(dropsData, /\|/, databaseServer),
      // changes each row of a table
      onOneLine(databaseServer, /\bupdate\s+\S+\s+set\s(?![^\n;]{0,500}\bwhere\b)/),
      anywhere(/\b(dropdb\s|dropDatabase\(|(mysqladmin|mariadb-admin)\b[^\n;|&]*\sdrop\s)/),
      anywhere(/\b(migrate:(fresh|refresh|reset)|(db|pg):(wipe|drop|reset)|(database|schema):drop)\b/),
      anywhere(
        /\b(manage\.py\s+(flush|reset_db)|(wp|supabase)\s+db\s+(reset|drop|clean)|wp\s+site\s+empty)\b/,
      ),
      anywhere(/\b(prisma\s+migrate\s+reset|alembic\s+downgrade\s+base)\b/),
      onOneLine(/\bmongo(sh)?\b/, /\bdeleteMany\(\s*(\{\s*\}\s*)?\)/),
      onOneLine(/\bredis-cli\b/, /\bflush(all|db)\b/),
      anywhere(/\b(sql[:-]drop|ddev\s+delete|lando\s+destroy)\b/),
      inOneCommand(/\bprisma\s+db\s+push\b/, /\s--force-reset\b/),
      inOneCommand(/\b(pg_restore|mongorestore)\b/, /\s(-c|--clean|--drop)\b/),
      // containers keep the files of a server in volumes
      inOneCommand(/\b(docker|podman)\b/, /\bdown\b/, /\s(-v|--volumes)\b/),
      inOneCommand(/\b(docker|podman)\b/, /\srm\s/, /(?<=\s)(-f?vf?|--volumes)\b/),
      inOneCommand(/\b(docker|podman)\b/, /\bvolume\s+(rm|remove|prune)\b/),
      inOneCommand(/\b(docker|podman)\b/, /\bprune\b/, /\s--volumes\b/),
      // reading a packed backup into a database server
      onOneLine(/\.(sql|dump)\.\w+/, /\|/, databaseServer),
    ],
  },
  git_destroy: {
    danger: [
      inOneCommand(git, /\bpush\b/, /(--force|-f)\b|\s(\+\S|-[nquv]*f[nquv]*\b)/),
      inOneCommand(git, /\bclean\b/, /-[a-z]*f/),
      inOneCommand(git, /\breset\b/, /\s--hard\b/),
      inOneCommand(git, /\b(branch(\s+-\S+)*\s+-D|filter-branch|reflog\s+expire)\b/),
      // these throw away all that isn't committed, like "git checkout -- ."
      inOneCommand(git, /\bcheckout\s+(\S+\s+)?(--\s+)?\.(?![\w./\\-])/),
      inOneCommand(git, /\brestore\b(?![^;&|\n]*\s(--staged|-S)\b)/, /\s\.(?![\w./\\-])/),
      inOneCommand(git, /\b(checkout|switch)\b/, /\s(-f|--force|--discard-changes)\b/),
      inOneCommand(git, /\bstash\s+(drop|clear)\b/),
      inOneCommand(git, /\bpush\b/, /\s(--delete|-d|--mirror|--prune|:\w\S*)/),
    ],
  },
  overwrite_redirect: {
    caution: [anywhere(/(?<![>2&])>\s*["']?([a-z]:\\|\/|~|%userprofile%|\$env:userprofile|\$home)/)],
  },
  pipe_to_shell: {
    danger: [
      onOneLine(
        /\b(curl|wget|iwr|irm|Invoke-WebRequest|Invoke-RestMethod)\b/,
        /\|\s*(sh|bash|zsh|iex|Invoke-Expression|powershell|pwsh|cmd|python\d?|node)\b/,
      ),
      onOneLine(
        /\b(iex|Invoke-Expression)\b/,
        /\b(DownloadString|DownloadData|Invoke-WebRequest|iwr|irm|Invoke-RestMethod|Net\.WebClient)\b/,
      ),
      onOneLine(/\b(DownloadString|DownloadFile)\b/, /\|\s*(iex|Invoke-Expression)\b/),
      anywhere(/(?<!\.)\b((ba|z)?sh(\s+-\w+)*|eval|source)\s+["']?([$<]\(|`)\s*(curl|wget)\b/),
    ],
  },
  hidden_code: {
    danger: [
      onOneLine(
        /\b(powershell|pwsh)\b/,
        /\s-(e|ec|enc|enco|encod|encode|encoded|encodedc|encodedco|encodedcom|encodedcomm|encodedcomma|encodedcomman|encodedcommand)\s+[a-z\d+/=]{16}/,
      ),
      anywhere(/\b(FromBase64String|certutil(\.exe)?\s+-decode|base64\s+(-d|--decode))\b/),
    ],
    caution: [anywhere(/(?<![a-z\d+/])[a-z\d+/]{200}/)],
  },
  lolbin_download: {
    danger: [
      onOneLine(/\bbitsadmin\b/, /\/transfer/),
      onOneLine(/\bcertutil\b/, /-urlcache/),
      anywhere(/\bmshta(\.exe)?\s+(https?|javascript|vbscript):/),
      onOneLine(/\bregsvr32\b/, /\/i:\s*https?:/),
      onOneLine(/\brundll32\b/, /(javascript|https?):/),
    ],
  },
  read_secrets: {
    danger: [
      anywhere(/\.ssh[\\/](id_[a-z\d]|authorized_keys)/),
      anywhere(/\.aws[\\/]credentials|\.(azure|gnupg)[\\/]|\.kube[\\/]config|\.docker[\\/]config\.json/),
      anywhere(/\.(netrc|npmrc|pypirc|git-credentials)\b/),
      onOneLine(/(Login Data|Cookies|Web Data|Local State)\b/, /Chrome|Edge|Brave|User Data/),
      onOneLine(/Chrome|Edge|Brave/, /User Data/, /Login Data|Cookies|Local State/),
      anywhere(/logins\.json|key4\.db|cookies\.sqlite/),
      anywhere(/\b(cmdkey\s+\/list|mimikatz|sekurlsa|ntds\.dit|(vaultcmd|lsass|Get-Credential)\b)/),
      anywhere(/\breg(\.exe)?\s+save\s+hk(lm|ey_local_machine)\\(sam|security|system)/),
      onOneLine(/\bnetsh\s+wlan\s+show\s+profile/, /key\s*=\s*clear/),
      // this app's own session and settings
      anywhere(/session\.bin\b/),
      onOneLine(/zevovozo[- ]?desktop[\\/]/, /(session|config)\./),
    ],
    caution: [
      anywhere(/\b(printenv\b|(Get-ChildItem|gci|dir)\s+env:\w)/),
      anywhere(/(?<![^\s&|;])(set|env)\s*($|[|&;>])/),
    ],
  },
  persistence: {
    danger: [
      onOneLine(/\bschtasks\b/, /\/create/),
      anywhere(/\b(Register-ScheduledTask|New-ScheduledTask\w*|New-Service|sc(\.exe)?\s+(create|config))\b/),
      anywhere(/\bcrontab\s+\S/),
      onOneLine(writes, startFiles),
      onOneLine(/\bsystemctl\b/, /\benable\b/),
      anywhere(/\blaunchctl\s+(load|bootstrap)\b|\bcore\.hooksPath\b/),
      anywhere(/CurrentVersion\\Run(Once)?\b|\\Start Menu\\Programs\\Startup\b|shell:startup/),
    ],
  },
  disable_protection: {
    danger: [
      onOneLine(/\bSet-MpPreference\b/, /-Disable/),
      onOneLine(/\bAdd-MpPreference\b/, /-Exclusion/),
      onOneLine(/\bnetsh\s+(adv)?firewall\b/, /state\s+off|opmode\s+disable/),
      onOneLine(/\bSet-NetFirewallProfile\b/, /-Enabled\s+(\$?false|0)/),
      anywhere(/\bsc(\.exe)?\s+(stop|delete)\s+(WinDefend|Sense|wscsvc|mpssvc)/),
      onOneLine(/\bSet-ExecutionPolicy\b/, /Unrestricted|Bypass/),
      onOneLine(/\bbcdedit\b/, /testsigning|nointegritychecks/),
      anywhere(/\bDisableAntiSpyware/),
      // this app's own file with the owner's permissions
      onOneLine(/zevovozo[- ]?desktop[\\/]/, /permissions\./),
      onOneLine(/\bEnableLUA\b/, /0/),
    ],
  },
  accounts: {
    danger: [
      onOneLine(/\bnet1?(\.exe)?\s+(user\s+\S|localgroup\s+administrators\b)/, /\/add/),
      anywhere(/\b(New-LocalUser|Add-LocalGroupMember|useradd|passwd|takeown)\b/),
      onOneLine(/\busermod\b/, /-aG/),
      onOneLine(/\bicacls\b/, /\/grant/, /everyone|\*S-1-1-0/, /:/, /F/),
    ],
  },
  registry_system: {
    danger: [
      onOneLine(/\breg(\.exe)?\s+(add|delete|import)\b/, /\bhk(lm|ey_local_machine|cr|ey_classes_root)\b/),
    ],
    caution: [
      anywhere(/\breg(\.exe)?\s+(add|delete|import)\b/),
      onOneLine(/\b(Set-ItemProperty|New-ItemProperty|Remove-Item|Remove-ItemProperty)\b/, /\bHK(LM|CU):/),
    ],
  },
  power: {
    danger: [
      anywhere(/\bshutdown(\.exe)?\s+[/-][srhlpg]/),
      anywhere(/\b(Stop-Computer|Restart-Computer|logoff|halt|poweroff|reboot|init\s+[06])\b/),
      anywhere(/\brundll32(\.exe)?\s+user32\.dll,\s*LockWorkStation/),
    ],
  },
  kill_processes: {
    caution: [
      onOneLine(/\btaskkill\b/, /\/f\b/),
      onOneLine(/\bStop-Process\b/, /-Force\b/),
      anywhere(/\b(killall|pkill|kill\s+-9)\b/),
    ],
  },
  elevate: {
    danger: [
      onOneLine(/\bStart-Process\b/, /-Verb\s+RunAs\b/),
      anywhere(/\b(runas(\.exe)?\s+\/user:|sudo\s|(gsudo|psexec(64)?)\b)/),
    ],
  },
  send_out: {
    caution: [
      onOneLine(
        /\bcurl\b/,
        /\s((-T|--upload-file)\b|(-F|--form|-d|--data(-binary|-urlencode)?)(\s+|=)?["']?([^\s=]*=)?@)/,
      ),
      anywhere(/\b((scp|sftp)\b|ftp(\.exe)?\s+-s:)/),
      onOneLine(/\bInvoke-(WebRequest|RestMethod)\b/, /-(InFile|Body)\b/),
      onOneLine(/\b(nc|ncat)(\.exe)?\s+/, /\d\s*</),
    ],
  },
  install_software: {
    caution: [
      anywhere(/\b(winget|choco|scoop|brew|apt|apt-get)\s+install/),
      onOneLine(/\bmsiexec\b/, /\/i\b/),
      anywhere(/\b(npm\s+(i|install)\s+(-g|--global)|pip\d?\s+install|Install-Module|Install-Package)\b/),
    ],
  },
  obfuscated: {
    danger: [anywhere(/\[char\]\s*\d+\s*\+|-join\s*\(|\bchr\(\d+\)\s*[.+]|fromCharCode/)],
  },
};

/** A text counts as `obfuscated` if it contains one of these marks at least `least` times. */
export const HARD_TO_READ: [mark: RegExp, least: number][] = [
  [/\^/g, 6],
  [/`/g, 6],
  [/%[a-z_]+:~\d+,\d+%/gi, 2],
];
