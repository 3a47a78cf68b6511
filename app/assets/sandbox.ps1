# Runs one command at Low integrity inside a job. UNTESTED: it has not been run on Windows yet.
#
# Reads one JSON line and answers one, both in ASCII:
#   {"op":"probe"}                                     {"ok":true,"available":...,"error":...}
#   {"op":"run","command","cwd","scratch","timeout_ms"}  {"ok":true,"exit_code","timed_out","stdout","stderr","truncated"}
#                                                      {"ok":false,"error":...} when nothing could be run
#
# A Low process writes only where Windows has marked a place as Low: the scratch folder, and the few places that
# Windows keeps for such processes (AppData\LocalLow). Written for Windows PowerShell 5.1, hence C# 5.

$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'

$source = @'
using System;
using System.ComponentModel;
using System.Globalization;
using System.IO;
using System.IO.Pipes;
using System.Runtime.InteropServices;
using System.Security.Principal;
using System.Text;
using System.Threading;

public class LowRun {
  public int ExitCode;
  public bool TimedOut, Truncated;
  public string Stdout, Stderr;

  public static LowRun Run(string command, string folder, int timeoutMs) {
    IntPtr token = LowToken(), job = EndingJob();
    var input = new AnonymousPipeServerStream(PipeDirection.Out, HandleInheritability.Inheritable);
    var stdout = new Collector();
    var stderr = new Collector();
    var start = new StartupInfo {
      Size = Marshal.SizeOf(typeof(StartupInfo)),
      Flags = UseStandardHandles,
      Input = input.ClientSafePipeHandle.DangerousGetHandle(),
      Output = stdout.Handle,
      Error = stderr.Handle
    };
    string cmd = Path.Combine(Environment.SystemDirectory, "cmd.exe");
    var line = new StringBuilder("\"" + cmd + "\" /d /s /c \"" + command + "\"");

    // Suspended, so that it starts nothing before it is inside the job.
    ProcessInfo child;
    Check(CreateProcessAsUser(token, cmd, line, IntPtr.Zero, IntPtr.Zero, true, Suspended | NoWindow, IntPtr.Zero,
      folder, ref start, out child));
    if (!AssignProcessToJobObject(job, child.Process)) {
      var refusal = new Win32Exception();
      TerminateProcess(child.Process, 1);
      throw refusal;
    }
    input.DisposeLocalCopyOfClientHandle();
    input.Dispose();
    stdout.Start();
    stderr.Start();
    ResumeThread(child.Thread);

    var run = new LowRun();
    run.TimedOut = WaitForSingleObject(child.Process, timeoutMs) != 0;
    Check(TerminateJobObject(job, 1));
    WaitForSingleObject(child.Process, 5000);
    Check(GetExitCodeProcess(child.Process, out run.ExitCode));
    run.Stdout = stdout.Finish();
    run.Stderr = stderr.Finish();
    run.Truncated = stdout.Truncated || stderr.Truncated;
    return run;
  }

  static IntPtr LowToken() {
    IntPtr token, low;
    using (var me = WindowsIdentity.GetCurrent(TokenAccessLevels.Duplicate | TokenAccessLevels.Query)) {
      Check(DuplicateTokenEx(me.Token, MaximumAllowed, IntPtr.Zero, Impersonation, Primary, out token));
    }
    Check(ConvertStringSidToSid("S-1-16-4096", out low));
    var label = new Label { Sid = low, Attributes = IntegrityGroup };
    Check(SetTokenInformation(token, IntegrityLevel, ref label, Marshal.SizeOf(typeof(Label)) + GetLengthSid(low)));
    return token;
  }

  // Its processes end with this one, also when this one is killed.
  static IntPtr EndingJob() {
    IntPtr job = CreateJobObject(IntPtr.Zero, null);
    Check(job != IntPtr.Zero);
    var limits = new byte[IntPtr.Size == 8 ? 144 : 112];
    BitConverter.GetBytes(KillOnJobClose).CopyTo(limits, LimitFlagsAt);
    Check(SetInformationJobObject(job, ExtendedLimits, limits, limits.Length));
    return job;
  }

  static void Check(bool worked) {
    if (!worked) throw new Win32Exception();
  }

  // Keeps the beginning of a stream and reads the rest away, so that the command never waits for it.
  class Collector {
    const int MostBytes = 200000;
    readonly AnonymousPipeServerStream pipe =
      new AnonymousPipeServerStream(PipeDirection.In, HandleInheritability.Inheritable);
    readonly MemoryStream kept = new MemoryStream();
    Thread reader;
    public bool Truncated;

    public IntPtr Handle { get { return pipe.ClientSafePipeHandle.DangerousGetHandle(); } }

    public void Start() {
      pipe.DisposeLocalCopyOfClientHandle();
      reader = new Thread(Read) { IsBackground = true };
      reader.Start();
    }

    void Read() {
      var piece = new byte[16384];
      int count;
      while ((count = pipe.Read(piece, 0, piece.Length)) > 0) {
        lock (kept) {
          if (kept.Length < MostBytes) kept.Write(piece, 0, count);
          else Truncated = true;
        }
      }
    }

    // Newer programs write UTF-8; the system's own write the console's code page.
    public string Finish() {
      reader.Join(5000);
      byte[] bytes;
      lock (kept) bytes = kept.ToArray();
      try {
        var text = new char[bytes.Length];
        int length = new UTF8Encoding(false, true).GetDecoder().GetChars(bytes, 0, bytes.Length, text, 0, false);
        return new string(text, 0, length);
      } catch (DecoderFallbackException) {
        return Encoding.GetEncoding(CultureInfo.CurrentCulture.TextInfo.OEMCodePage).GetString(bytes);
      }
    }
  }

  const int MaximumAllowed = 0x2000000, Impersonation = 2, Primary = 1, IntegrityLevel = 25, IntegrityGroup = 0x20;
  const int UseStandardHandles = 0x100, Suspended = 0x4, NoWindow = 0x8000000;
  const int ExtendedLimits = 9, LimitFlagsAt = 16, KillOnJobClose = 0x2000;

  [StructLayout(LayoutKind.Sequential)]
  public struct Label { public IntPtr Sid; public int Attributes; }

  [StructLayout(LayoutKind.Sequential)]
  public struct ProcessInfo { public IntPtr Process, Thread; public int ProcessId, ThreadId; }

  [StructLayout(LayoutKind.Sequential)]
  public struct StartupInfo {
    public int Size;
    public IntPtr Reserved, Desktop, Title;
    public int X, Y, Width, Height, Columns, Rows, Fill, Flags;
    public short Show, ReservedSize;
    public IntPtr ReservedBytes, Input, Output, Error;
  }

  [DllImport("advapi32.dll", SetLastError = true)]
  static extern bool DuplicateTokenEx(IntPtr token, int access, IntPtr attributes, int level, int type, out IntPtr copy);
  [DllImport("advapi32.dll", SetLastError = true, CharSet = CharSet.Unicode)]
  static extern bool ConvertStringSidToSid(string text, out IntPtr sid);
  [DllImport("advapi32.dll")]
  static extern int GetLengthSid(IntPtr sid);
  [DllImport("advapi32.dll", SetLastError = true)]
  static extern bool SetTokenInformation(IntPtr token, int kind, ref Label label, int size);
  [DllImport("advapi32.dll", SetLastError = true, CharSet = CharSet.Unicode)]
  static extern bool CreateProcessAsUser(IntPtr token, string program, StringBuilder line, IntPtr processAttributes,
    IntPtr threadAttributes, bool inherit, int flags, IntPtr environment, string folder, ref StartupInfo start,
    out ProcessInfo child);
  [DllImport("kernel32.dll", SetLastError = true, CharSet = CharSet.Unicode)]
  static extern IntPtr CreateJobObject(IntPtr attributes, string name);
  [DllImport("kernel32.dll", SetLastError = true)]
  static extern bool SetInformationJobObject(IntPtr job, int kind, byte[] limits, int size);
  [DllImport("kernel32.dll", SetLastError = true)]
  static extern bool AssignProcessToJobObject(IntPtr job, IntPtr process);
  [DllImport("kernel32.dll", SetLastError = true)]
  static extern bool TerminateJobObject(IntPtr job, int exitCode);
  [DllImport("kernel32.dll")]
  static extern bool TerminateProcess(IntPtr process, int exitCode);
  [DllImport("kernel32.dll")]
  static extern int ResumeThread(IntPtr thread);
  [DllImport("kernel32.dll")]
  static extern int WaitForSingleObject(IntPtr handle, int milliseconds);
  [DllImport("kernel32.dll", SetLastError = true)]
  static extern bool GetExitCodeProcess(IntPtr process, out int exitCode);
}
'@

$system = [Environment]::SystemDirectory

function Test-Machine {
  try {
    $run = [LowRun]::Run('whoami /groups', $system, 20000)
    if ($run.Stdout -match 'S-1-16-4096') { return @{ ok = $true; available = $true } }
    return @{ ok = $true; available = $false; error = 'the test process did not run at Low integrity' }
  } catch {
    return @{ ok = $true; available = $false; error = $_.Exception.GetBaseException().Message }
  }
}

function Invoke-Protected($request) {
  & (Join-Path $system 'icacls.exe') $request.scratch /setintegritylevel '(OI)(CI)L' | Out-Null
  if ($LASTEXITCODE -ne 0) { throw 'the scratch folder could not be opened to the command' }
  $env:TEMP = $request.scratch
  $env:TMP = $request.scratch
  $folder = if ($request.cwd) { $request.cwd } else { $request.scratch }
  $run = [LowRun]::Run($request.command, $folder, $request.timeout_ms)
  return @{
    ok = $true; exit_code = $run.ExitCode; timed_out = $run.TimedOut
    stdout = $run.Stdout; stderr = $run.Stderr; truncated = $run.Truncated
  }
}

try {
  $request = [Console]::In.ReadLine() | ConvertFrom-Json
  Add-Type -TypeDefinition $source -ReferencedAssemblies System.Core
  $answer = switch ($request.op) {
    'probe' { Test-Machine }
    'run' { Invoke-Protected $request }
    default { throw 'unknown request' }
  }
} catch {
  $answer = @{ ok = $false; error = $_.Exception.GetBaseException().Message }
}

$json = ConvertTo-Json $answer -Compress
$ascii = [regex]::Replace($json, '[^\x00-\x7f]', { param($unit) '\u{0:x4}' -f [int][char]$unit.Value })
[Console]::Out.Write("`n$ascii`n")
