# Gives the owner's own keyboard and mouse their input, and reads the controls of the window in front.
# UNTESTED: it has not been run on Windows yet.
#
# Reads a JSON request a line and answers each with one JSON line, in order, both in ASCII. It ends with its input.
#   click, double_click, right_click, move   {"fx","fy","display"}   {"ok":true}
#   scroll {"amount"}   key {"keys"}                                 {"ok":true}
#   type {"text"}                                                    {"ok":true,"typed":"match|mismatch|unknown|protected"}
#   elements {"snapshot","on_display","exclude_pid","max","budget_ms"}   {"ok":true,"elements":[...],"window","process","hwnd"}
#   ui_locate {"snapshot","index"}   {"ok":true,"stale"} or {"gone","why"} or {"found","name","type","fx","fy","display"}
#   ui_front                                                         {"ok":true,"window","process","hwnd"}
#
# Input belongs to the window in which it began, or to the "window" that its request names. When another one has come to the
# front, it stops and answers {"ok":true,"window_changed":true,"characters"}. A click also answers as ui_front, of its window.
#
# Its argument is the process of the app's own windows. They get no input: it fails with a reason for the agent.
#
# Every key and button goes down and up in one call, so that nothing stays pressed when this process is ended.
# Written for Windows PowerShell 5.1, hence C# 5.

param([Parameter(Mandatory)][ValidateRange(1, [int]::MaxValue)][int]$OwnProcess)

$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'

$source = @'
using System;
using System.Collections;
using System.Collections.Generic;
using System.ComponentModel;
using System.Diagnostics;
using System.Drawing;
using System.Linq;
using System.Runtime.InteropServices;
using System.Text;
using System.Threading;
using System.Windows.Automation;
using System.Windows.Automation.Text;
using System.Windows.Forms;

public class WindowChanged : Exception {
  // How many were typed before.
  public int Characters;
}

public static class Hands {
  const uint MouseInput = 0, KeyInput = 1;
  const uint Move = 0x1, LeftDown = 0x2, LeftUp = 0x4, RightDown = 0x8, RightUp = 0x10, Wheel = 0x800;
  const uint WholeDesktop = 0x4000, Absolute = 0x8000;
  const uint Extended = 0x1, KeyUp = 0x2, Unicode = 0x4;
  const int PaceMs = 4, TakenWithinMs = 3000;

  // Left to right, then top to bottom, as the app numbers them.
  static Rectangle[] Displays() {
    return Screen.AllScreens.Select(one => one.Bounds).OrderBy(one => one.X).ThenBy(one => one.Y).ToArray();
  }

  static Rectangle DisplayAt(int index) {
    var all = Displays();
    return index >= 0 && index < all.Length ? all[index] : Screen.PrimaryScreen.Bounds;
  }

  // The app's own windows, whose cards would be answered by those who asked.
  public static int OwnProcess;

  // A dialog may be another process's window, which one of ours owns.
  static bool IsOwn(IntPtr window) {
    const uint Root = 2, RootOwner = 3;
    if (window == IntPtr.Zero) return false;
    return PidOf(window) == OwnProcess || PidOf(GetAncestor(window, Root)) == OwnProcess
      || PidOf(GetAncestor(window, RootOwner)) == OwnProcess;
  }

  static void SpareAt(Point place) {
    if (IsOwn(WindowFromPoint(place)))
      throw new Exception("a window of Zevovozo is in that place, and only the owner may use it: nothing was done there. "
        + "Use another place, or bring another program to the front with alt+tab.");
  }

  static void SpareKeyboard() {
    if (IsOwn(GetForegroundWindow()))
      throw new Exception("a window of Zevovozo has the keyboard, and only the owner may use it: no key was pressed there. "
        + "Click into another program's window first, or press alt+tab.");
  }

  // Where the input of the present request belongs.
  static IntPtr belongsTo;
  static bool isKnown;

  public static void Begin(string window) {
    isKnown = !string.IsNullOrEmpty(window);
    belongsTo = isKnown ? new IntPtr(long.Parse(window)) : IntPtr.Zero;
  }

  static void KeepKeyboard() {
    var now = GetForegroundWindow();
    if (belongsTo == IntPtr.Zero) belongsTo = now;
    if (now != belongsTo) throw new WindowChanged();
  }

  static Point place;
  static Input moveThere;

  public static void MoveTo(double fx, double fy, int display) {
    var area = DisplayAt(display);
    var whole = SystemInformation.VirtualScreen;
    double x = area.X + Math.Min(area.Width - 1, Math.Max(0, fx * area.Width));
    double y = area.Y + Math.Min(area.Height - 1, Math.Max(0, fy * area.Height));
    place = new Point((int)x, (int)y);
    SpareAt(place);
    if (isKnown) KeepKeyboard();
    moveThere = Mouse(Move | Absolute | WholeDesktop, 0,
      (int)Math.Round((x - whole.X) * 65535 / (whole.Width - 1)),
      (int)Math.Round((y - whole.Y) * 65535 / (whole.Height - 1)));
    Give(moveThere);
    Thread.Sleep(30);
  }

  // In the place to which the pointer was moved: the owner's hand may have moved it meanwhile.
  public static Hashtable Click(bool right, int times) {
    const uint RootOwner = 3;
    var clicked = GetAncestor(WindowFromPoint(place), RootOwner);
    var answer = Describe(clicked);
    for (int time = 0; time < times; time++) {
      SpareAt(place);
      if (GetAncestor(WindowFromPoint(place), RootOwner) != clicked) throw new WindowChanged();
      Give(moveThere, Mouse(right ? RightDown : LeftDown, 0, 0, 0), Mouse(right ? RightUp : LeftUp, 0, 0, 0));
      Thread.Sleep(30);
    }
    return answer;
  }

  // 120 is one notch; downwards when negative.
  public static void Scroll(int amount) {
    SpareAt(Cursor.Position);
    if (isKnown) KeepKeyboard();
    Give(Mouse(Wheel, amount, 0, 0));
  }

  public static string TypeText(string text) {
    text = text.Replace("\r\n", "\n").Replace('\r', '\n');
    for (int at = 0; at < text.Length; at++) {
      char unit = text[at];
      try {
        SpareKeyboard();
        KeepKeyboard();
      } catch (WindowChanged change) {
        Thread.Sleep(500); // as below
        change.Characters = text.Take(at).Count(one => !char.IsLowSurrogate(one));
        throw;
      } catch (Exception refusal) {
        Thread.Sleep(500); // the owner's click on Stop takes the keyboard away first, and ends this process a moment later
        throw at == 0 ? refusal : new Exception(refusal.Message + " " + at + " of " + text.Length + " characters were typed before.");
      }
      if (unit == '\n') Press(new ushort[] { 0x0D });
      else if (unit == '\t') Press(new ushort[] { 0x09 });
      else if (char.IsHighSurrogate(unit) && at + 1 < text.Length) {
        char second = text[++at];
        Give(Typed(unit, 0), Typed(second, 0), Typed(unit, KeyUp), Typed(second, KeyUp));
      } else Give(Typed(unit, 0), Typed(unit, KeyUp));
      Thread.Sleep(PaceMs);
    }
    try {
      KeepKeyboard();
      return Compare(text);
    } catch (Exception) {
      return "unknown";
    }
  }

  // Whether the field with the focus has taken the text, just before its caret.
  static string Compare(string text) {
    var field = AutomationElement.FocusedElement;
    if (field == null) return "unknown";
    if (field.Current.IsPassword) return "protected";
    object pattern;
    var until = DateTime.UtcNow.AddMilliseconds(TakenWithinMs);
    do {
      string held;
      if (field.TryGetCurrentPattern(TextPattern.Pattern, out pattern)) {
        var selection = ((TextPattern)pattern).GetSelection();
        if (selection.Length == 0) return "unknown";
        var range = selection[0].Clone();
        range.MoveEndpointByUnit(TextPatternRangeEndpoint.Start, TextUnit.Character, -text.Length);
        held = range.GetText(-1);
      } else if (field.TryGetCurrentPattern(ValuePattern.Pattern, out pattern)) {
        held = ((ValuePattern)pattern).Current.Value;
      } else return "unknown";
      if (held.Replace("\r\n", "\n").Replace('\r', '\n').Contains(text)) return "match";
      Thread.Sleep(50);
    } while (DateTime.UtcNow < until);
    return "mismatch";
  }

  public static void PressKeys(string keys) {
    var names = keys.Split('+').Select(name => name.Trim()).Where(name => name != "").ToArray();
    if (names.Length == 0) throw new Exception("no keys were given");
    // alone among the keys it may be pressed there: it leads to another program's window
    if (string.Join("+", names).ToLowerInvariant() != "alt+tab") {
      SpareKeyboard();
      KeepKeyboard();
    }
    Press(names.Select(KeyOf).ToArray());
  }

  static void Press(ushort[] keys) {
    var down = keys.Select(key => Key(key, 0));
    Give(down.Concat(keys.Reverse().Select(key => Key(key, KeyUp))).ToArray());
  }

  static readonly Dictionary<string, ushort> keyNames = new Dictionary<string, ushort> {
    { "ctrl", 0x11 }, { "control", 0x11 }, { "shift", 0x10 }, { "alt", 0x12 },
    { "meta", 0x5B }, { "win", 0x5B }, { "windows", 0x5B }, { "super", 0x5B }, { "cmd", 0x5B },
    { "enter", 0x0D }, { "return", 0x0D }, { "tab", 0x09 }, { "space", 0x20 }, { "backspace", 0x08 },
    { "esc", 0x1B }, { "escape", 0x1B }, { "delete", 0x2E }, { "del", 0x2E }, { "insert", 0x2D },
    { "up", 0x26 }, { "down", 0x28 }, { "left", 0x25 }, { "right", 0x27 },
    { "arrowup", 0x26 }, { "arrowdown", 0x28 }, { "arrowleft", 0x25 }, { "arrowright", 0x27 },
    { "pageup", 0x21 }, { "pagedown", 0x22 }, { "home", 0x24 }, { "end", 0x23 },
    { "capslock", 0x14 }, { "printscreen", 0x2C }, { "menu", 0x5D }, { "plus", 0xBB }, { "minus", 0xBD }
  };

  static ushort KeyOf(string name) {
    ushort known;
    string lower = name.ToLowerInvariant();
    if (keyNames.TryGetValue(lower, out known)) return known;
    int number;
    if (lower[0] == 'f' && int.TryParse(lower.Substring(1), out number) && number >= 1 && number <= 24)
      return (ushort)(0x6F + number);
    short found = name.Length == 1 ? VkKeyScan(lower[0]) : (short)-1;
    if (found == -1) throw new Exception("there is no key \"" + name + "\"");
    return (ushort)(found & 0xFF);
  }

  // The controls of the latest look, and the window they are in.
  static string lookId;
  static IntPtr lookWindow;
  static List<AutomationElement> look = new List<AutomationElement>();

  static readonly ControlType[] controlTypes = {
    ControlType.Button, ControlType.CheckBox, ControlType.ComboBox, ControlType.Edit, ControlType.Document,
    ControlType.Hyperlink, ControlType.ListItem, ControlType.MenuItem, ControlType.RadioButton, ControlType.Slider,
    ControlType.Spinner, ControlType.SplitButton, ControlType.TabItem, ControlType.TreeItem, ControlType.DataItem,
    ControlType.HeaderItem
  };

  public static Hashtable Elements(string snapshot, int display, int excludePid, int max, int budgetMs) {
    var until = DateTime.UtcNow.AddMilliseconds(budgetMs);
    var area = DisplayAt(display);
    var rows = new List<Hashtable>();
    look = new List<AutomationElement>();
    lookId = snapshot;
    lookWindow = FrontOn(area, excludePid);
    var answer = Describe(lookWindow);
    answer["elements"] = rows;
    if (lookWindow == IntPtr.Zero) return answer;

    var facts = new CacheRequest();
    facts.Add(AutomationElement.NameProperty);
    facts.Add(AutomationElement.ControlTypeProperty);
    facts.Add(AutomationElement.BoundingRectangleProperty);
    facts.Add(AutomationElement.IsPasswordProperty);
    facts.Add(AutomationElement.IsOffscreenProperty);
    var walker = TreeWalker.ControlViewWalker;
    var waiting = new Queue<AutomationElement>();
    waiting.Enqueue(AutomationElement.FromHandle(lookWindow));
    while (waiting.Count > 0 && rows.Count < max && DateTime.UtcNow < until) {
      var child = walker.GetFirstChild(waiting.Dequeue(), facts);
      for (; child != null && rows.Count < max && DateTime.UtcNow < until; child = walker.GetNextSibling(child, facts)) {
        waiting.Enqueue(child);
        var box = child.Cached.BoundingRectangle;
        if (child.Cached.IsOffscreen || box.IsEmpty || !controlTypes.Contains(child.Cached.ControlType)) continue;
        var middle = new Point((int)(box.X + box.Width / 2), (int)(box.Y + box.Height / 2));
        if (!area.Contains(middle) || IsCovered(middle)) continue;
        rows.Add(new Hashtable {
          { "i", rows.Count }, { "type", TypeOf(child.Cached.ControlType) }, { "name", child.Cached.Name ?? "" },
          { "fx", (middle.X - area.X) / (double)area.Width }, { "fy", (middle.Y - area.Y) / (double)area.Height },
          { "fw", box.Width / area.Width }, { "fh", box.Height / area.Height },
          { "password", child.Cached.IsPassword }
        });
        look.Add(child);
      }
    }
    return answer;
  }

  public static Hashtable Locate(string snapshot, int index) {
    if (snapshot != lookId) return new Hashtable { { "stale", true } };
    if (index < 0 || index >= look.Count) return Gone("gone");
    try {
      var now = look[index].Current;
      var box = now.BoundingRectangle;
      if (now.IsOffscreen || box.IsEmpty) return Gone("off the screen");
      var middle = new Point((int)(box.X + box.Width / 2), (int)(box.Y + box.Height / 2));
      if (IsCovered(middle)) return Gone("covered by another window");
      var displays = Displays();
      int display = Array.FindIndex(displays, one => one.Contains(middle));
      if (display < 0) return Gone("off the screen");
      var area = displays[display];
      return new Hashtable {
        { "found", true }, { "name", now.Name ?? "" }, { "type", TypeOf(now.ControlType) }, { "display", display },
        { "fx", (middle.X - area.X) / (double)area.Width }, { "fy", (middle.Y - area.Y) / (double)area.Height }
      };
    } catch (ElementNotAvailableException) {
      return Gone("gone");
    }
  }

  public static Hashtable Front() {
    var window = GetForegroundWindow();
    if (window == IntPtr.Zero) throw new Exception("no window is in front");
    return Describe(window);
  }

  static Hashtable Gone(string why) {
    return new Hashtable { { "gone", true }, { "why", why } };
  }

  static string TypeOf(ControlType type) {
    return type.ProgrammaticName.Replace("ControlType.", "");
  }

  // A menu or a list that the window has opened is a window of its own, which it owns.
  static bool IsCovered(Point middle) {
    const uint Root = 2, RootOwner = 3;
    var there = WindowFromPoint(middle);
    return GetAncestor(there, Root) != lookWindow && GetAncestor(there, RootOwner) != lookWindow;
  }

  // The one in front on this display, passing over the windows of one process.
  static IntPtr FrontOn(Rectangle area, int excludePid) {
    const uint Next = 2;
    for (var window = GetForegroundWindow(); window != IntPtr.Zero; window = GetWindow(window, Next)) {
      Box box;
      if (!IsWindowVisible(window) || IsIconic(window) || !GetWindowRect(window, out box)) continue;
      if (PidOf(window) == excludePid || TitleOf(window) == "") continue;
      if (area.Contains((box.Left + box.Right) / 2, (box.Top + box.Bottom) / 2)) return window;
    }
    return IntPtr.Zero;
  }

  static Hashtable Describe(IntPtr window) {
    string process = "";
    try {
      if (window != IntPtr.Zero) process = Process.GetProcessById(PidOf(window)).ProcessName;
    } catch (ArgumentException) {
    }
    string id = window == IntPtr.Zero ? "" : window.ToInt64().ToString();
    return new Hashtable { { "window", TitleOf(window) }, { "process", process }, { "hwnd", id } };
  }

  static int PidOf(IntPtr window) {
    int pid;
    GetWindowThreadProcessId(window, out pid);
    return pid;
  }

  static string TitleOf(IntPtr window) {
    var title = new StringBuilder(512);
    GetWindowText(window, title, title.Capacity);
    return title.ToString();
  }

  static void Give(params Input[] inputs) {
    if (SendInput((uint)inputs.Length, inputs, Marshal.SizeOf(typeof(Input))) != inputs.Length)
      throw new Exception("Windows refused the input: " + new Win32Exception().Message);
  }

  static Input Mouse(uint flags, int data, int x, int y) {
    return new Input { Type = MouseInput, Body = new Body { Mouse = new MouseBody { X = x, Y = y, Data = data, Flags = flags } } };
  }

  static Input Typed(char unit, uint flags) {
    return new Input { Type = KeyInput, Body = new Body { Key = new KeyBody { Scan = unit, Flags = Unicode | flags } } };
  }

  static Input Key(ushort key, uint flags) {
    bool isExtended = (key >= 0x21 && key <= 0x2E) || key == 0x5B || key == 0x5D;
    var body = new KeyBody { Key = key, Scan = (ushort)MapVirtualKey(key, 0), Flags = flags | (isExtended ? Extended : 0) };
    return new Input { Type = KeyInput, Body = new Body { Key = body } };
  }

  [StructLayout(LayoutKind.Sequential)]
  struct Box { public int Left, Top, Right, Bottom; }

  [StructLayout(LayoutKind.Sequential)]
  struct MouseBody { public int X, Y, Data; public uint Flags, Time; public IntPtr Extra; }

  [StructLayout(LayoutKind.Sequential)]
  struct KeyBody { public ushort Key, Scan; public uint Flags, Time; public IntPtr Extra; }

  [StructLayout(LayoutKind.Explicit)]
  struct Body {
    [FieldOffset(0)] public MouseBody Mouse;
    [FieldOffset(0)] public KeyBody Key;
  }

  [StructLayout(LayoutKind.Sequential)]
  struct Input { public uint Type; public Body Body; }

  [DllImport("user32.dll", SetLastError = true)]
  static extern uint SendInput(uint count, Input[] inputs, int size);
  [DllImport("user32.dll")]
  static extern uint MapVirtualKey(uint key, uint kind);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)]
  static extern short VkKeyScan(char character);
  [DllImport("user32.dll")]
  static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")]
  static extern IntPtr GetWindow(IntPtr window, uint relation);
  [DllImport("user32.dll")]
  static extern IntPtr GetAncestor(IntPtr window, uint kind);
  [DllImport("user32.dll")]
  static extern IntPtr WindowFromPoint(Point point);
  [DllImport("user32.dll")]
  static extern bool IsWindowVisible(IntPtr window);
  [DllImport("user32.dll")]
  static extern bool IsIconic(IntPtr window);
  [DllImport("user32.dll")]
  static extern bool GetWindowRect(IntPtr window, out Box box);
  [DllImport("user32.dll")]
  static extern int GetWindowThreadProcessId(IntPtr window, out int pid);
  [DllImport("user32.dll", CharSet = CharSet.Unicode)]
  static extern int GetWindowText(IntPtr window, StringBuilder title, int length);
}
'@

# Before the first window is asked about, else Windows answers in scaled pixels.
Add-Type -Namespace Qv -Name Pixels -MemberDefinition '[DllImport("user32.dll")] public static extern IntPtr SetThreadDpiAwarenessContext(IntPtr kind);'
[void][Qv.Pixels]::SetThreadDpiAwarenessContext([IntPtr](-4))
$assemblies = @('UIAutomationClient', 'UIAutomationTypes', 'WindowsBase', 'System.Windows.Forms', 'System.Drawing')
Add-Type -AssemblyName $assemblies
Add-Type -TypeDefinition $source -ReferencedAssemblies ($assemblies + 'System.Core')
[Hands]::OwnProcess = $OwnProcess

function Move-Pointer($request) {
  $display = if ($null -eq $request.display) { -1 } else { $request.display }
  [Hands]::MoveTo($request.fx, $request.fy, $display)
}

function Invoke-Request($request) {
  switch ($request.op) {
    'move' { Move-Pointer $request; return @{} }
    'click' { Move-Pointer $request; return [Hands]::Click($false, 1) }
    'double_click' { Move-Pointer $request; return [Hands]::Click($false, 2) }
    'right_click' { Move-Pointer $request; return [Hands]::Click($true, 1) }
    'scroll' { [Hands]::Scroll($request.amount); return @{} }
    'key' { [Hands]::PressKeys($request.keys); return @{} }
    'type' { return @{ typed = [Hands]::TypeText($request.text) } }
    'elements' {
      return [Hands]::Elements($request.snapshot, $request.on_display, $request.exclude_pid, $request.max, $request.budget_ms)
    }
    'ui_locate' { return [Hands]::Locate($request.snapshot, $request.index) }
    'ui_front' { return [Hands]::Front() }
    default { throw "unknown request: $($request.op)" }
  }
}

function Write-Reply($reply) {
  $json = ConvertTo-Json $reply -Compress -Depth 5
  $ascii = [regex]::Replace($json, '[^\x00-\x7f]', { param($unit) '\u{0:x4}' -f [int][char]$unit.Value })
  [Console]::Out.Write("$ascii`n")
  [Console]::Out.Flush()
}

Write-Reply @{ ready = $true }
while ($null -ne ($line = [Console]::In.ReadLine())) {
  $id = $null
  try {
    $request = $line | ConvertFrom-Json
    $id = $request.id
    [Hands]::Begin($request.window)
    $reply = Invoke-Request $request
    $reply['ok'] = $true
  } catch {
    $failure = $_.Exception.GetBaseException()
    $reply = if ($failure -is [WindowChanged]) {
      @{ ok = $true; window_changed = $true; characters = $failure.Characters }
    } else {
      @{ ok = $false; error = $failure.Message }
    }
  }
  $reply['id'] = $id
  Write-Reply $reply
}
