// Desktop services of Windows that Node lacks, by short PowerShell scripts. This has never run on Windows yet.
import { powerShell } from '../../foundation/find-program.ts';
import type { Choice } from '../../shared/chooser.ts';
import type { Notice, NoticeOutcome, Question, ScreenDisplay } from '../types.ts';
import type { Shot } from './services.ts';
import { noWhenWithdrawn, readWritten, runProgram } from './system-program.ts';

/** Runs a script, which gets its values in the variable `$given`. Never insert values into the script's text. */
function runScript(script: string, given: object, signal?: AbortSignal): Promise<string> {
  const whole = `$ErrorActionPreference = 'Stop'; $ProgressPreference = 'SilentlyContinue'
    [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
    try {
      $given = $env:QV_GIVEN | ConvertFrom-Json
      Remove-Item env:QV_GIVEN
      Add-Type -AssemblyName System.Windows.Forms, System.Drawing, Microsoft.VisualBasic
      [Windows.Forms.Application]::EnableVisualStyles()
      ${script}
    } catch { [Console]::Error.Write($_.Exception.Message); exit 1 }`;
  const encoded = Buffer.from(whole, 'utf16le').toString('base64');
  return runProgram(powerShell(), ['-NoProfile', '-NonInteractive', '-Sta', '-EncodedCommand', encoded], {
    env: { ...process.env, QV_GIVEN: JSON.stringify(given) },
    signal,
  });
}

/** Shows a notice. Resolves when the notice has disappeared, or at once if it was refused. */
export async function showNotice({ title, body, onClick }: Notice): Promise<NoticeOutcome> {
  const script = `
    $icon = New-Object Windows.Forms.NotifyIcon -Property @{ Icon = [Drawing.SystemIcons]::Information; Visible = $true }
    $end = { [Windows.Forms.Application]::ExitThread() }
    $icon.add_BalloonTipClicked({ [Console]::Write('clicked'); & $end })
    $icon.add_BalloonTipClosed($end)
    $timer = New-Object Windows.Forms.Timer -Property @{ Interval = 30000; Enabled = $true }
    $timer.add_Tick($end)
    try { $icon.ShowBalloonTip(10000, $given.title, $given.body, 'None'); [Windows.Forms.Application]::Run() }
    finally { $icon.Dispose() }`;
  try {
    if ((await runScript(script, { title, body: body || ' ' })) === 'clicked') onClick?.();
    return { shown: true };
  } catch (failure) {
    return { shown: false, reason: 'refused', detail: failure instanceof Error ? failure.message : '' };
  }
}

export function question({ signal, ...texts }: Question): Promise<boolean> {
  const script = `
    $form = New-Object Windows.Forms.Form -Property @{ Text = $given.title; ClientSize = '460,320'; Padding = 12;
      TopMost = $true; StartPosition = 'CenterScreen'; FormBorderStyle = 'FixedDialog'; MinimizeBox = $false; MaximizeBox = $false }
    $text = New-Object Windows.Forms.TextBox -Property @{ Dock = 'Fill'; Multiline = $true; ReadOnly = $true; TabStop = $false;
      ScrollBars = 'Vertical'; BorderStyle = 'None'; Lines = @($given.message, '') + ($given.detail -split '\\r?\\n') }
    $row = New-Object Windows.Forms.FlowLayoutPanel -Property @{ Dock = 'Bottom'; Height = 36; FlowDirection = 'RightToLeft' }
    $no = New-Object Windows.Forms.Button -Property @{ Text = $given.no; AutoSize = $true; DialogResult = 'No' }
    $row.Controls.Add($no)
    if ($given.yes) {
      $row.Controls.Add((New-Object Windows.Forms.Button -Property @{ Text = $given.yes; AutoSize = $true; DialogResult = 'Yes' }))
    }
    $form.Controls.AddRange(@($text, $row)); $form.AcceptButton = $no; $form.CancelButton = $no
    [string]$form.ShowDialog()`;
  return runScript(script, texts, signal).then((pressed) => pressed === 'Yes', noWhenWithdrawn(signal));
}

const choosers = {
  folder: { make: 'FolderBrowserDialog', answer: 'SelectedPath' },
  files: { make: 'OpenFileDialog -Property @{ Multiselect = $true }', answer: 'FileNames' },
  save: {
    make: `SaveFileDialog -Property @{ FileName = [IO.Path]::GetFileName($given.suggestedPath);
      InitialDirectory = [IO.Path]::GetDirectoryName($given.suggestedPath) }`,
    answer: 'FileName',
  },
};

export async function choose(choice: Choice): Promise<string[]> {
  const { make, answer } = choosers[choice.kind];
  const script = `
    $dialog = New-Object Windows.Forms.${make}
    $inFront = New-Object Windows.Forms.Form -Property @{ TopMost = $true }
    if ($dialog.ShowDialog($inFront) -eq 'OK') { $dialog.${answer} | ForEach-Object { [Console]::WriteLine($_) } }`;
  return (await runScript(script, choice)).split(/\r?\n/).filter(Boolean);
}

export async function openPath(path: string) {
  await runScript('Invoke-Item -LiteralPath $given.path', { path });
}

/** Moves a file to the recycle bin. Fails on drives that aren't fixed: without a bin, Windows would delete it. */
export async function trash(path: string) {
  const script = `
    if ((New-Object IO.DriveInfo $given.path).DriveType -ne 'Fixed') { throw 'This drive has no recycle bin' }
    $send = if (Test-Path -LiteralPath $given.path -PathType Container) { 'DeleteDirectory' } else { 'DeleteFile' }
    [Microsoft.VisualBasic.FileIO.FileSystem]::$send($given.path, 'OnlyErrorDialogs', 'SendToRecycleBin')`;
  await runScript(script, { path });
}

/** Takes a picture of each display. Finds the displays by their order: Windows and the browser measure differently. */
export function shoot(displays: ScreenDisplay[]): Promise<Shot[]> {
  const script = `
    Add-Type -Namespace Qv -Name Screen -MemberDefinition '[DllImport("user32.dll")] public static extern IntPtr SetThreadDpiAwarenessContext(IntPtr kind);'
    [void][Qv.Screen]::SetThreadDpiAwarenessContext([IntPtr](-4))
    $area = @([Windows.Forms.Screen]::AllScreens | ForEach-Object Bounds | Sort-Object X, Y)[$given.at]
    $picture = New-Object Drawing.Bitmap $area.Width, $area.Height
    [Drawing.Graphics]::FromImage($picture).CopyFromScreen($area.Location, [Drawing.Point]::Empty, $area.Size)
    $picture.Save($given.file, [Drawing.Imaging.ImageFormat]::Png)`;
  const inOrder = displays.toSorted((a, b) => a.bounds.x - b.bounds.x || a.bounds.y - b.bounds.y);
  return Promise.all(
    inOrder.map(async ({ id }, at) => ({
      displayId: id,
      bytes: await readWritten('screen.png', (file) =>
        runScript(script, { at, file }, AbortSignal.timeout(15_000)),
      ),
    })),
  );
}
