/*
 * Shows a tray icon through a child process and exchanges plain lines and the end of a stream with
 * it. The constructor passes the options as JSON, and each line that the script prints becomes a
 * change of `isShown`, a call of `onActivate` or a call of `click`. Nothing is sent back after a
 * click, so the scripts switch the marks of `check` items themselves. `remove` closes the script's
 * input, and `isShown` falls back to false once the process has closed.
 */
import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import type { TrayOptions } from './tray-options.ts';

// On macOS and Windows, a small script in the system's own language shows the icon. The script reads the tray's options
// from its environment. It prints `shown` when the icon appears, `activate` at a click on the icon, and the index of a
// clicked menu item. It ends when its input ends. Neither script has been tested on its system.

const macScript = `
ObjC.import('Cocoa');
const options = JSON.parse($.NSProcessInfo.processInfo.environment.objectForKey('TRAY').js);
const app = $.NSApplication.sharedApplication;
const print = (text) =>
  $.NSFileHandle.fileHandleWithStandardOutput.writeData($(text + '\\n').dataUsingEncoding($.NSUTF8StringEncoding));

ObjC.registerSubclass({
  name: 'TrayTarget',
  methods: {
    'clicked:': {
      types: ['void', ['id']],
      implementation(item) {
        const index = Number(item.tag);
        if (options.menu[index].kind === 'check') item.state = Number(item.state) ? 0 : 1;
        print(String(index));
      },
    },
    'ended:': { types: ['void', ['id']], implementation: () => app.terminate(null) },
  },
});
const target = $.TrayTarget.alloc.init;

const menu = $.NSMenu.alloc.init;
options.menu.forEach((item, index) => {
  if (item.kind === 'separator') return menu.addItem($.NSMenuItem.separatorItem);
  const entry = menu.addItemWithTitleActionKeyEquivalent(item.label, 'clicked:', '');
  entry.target = target;
  entry.tag = index;
  entry.state = item.isChecked ? 1 : 0;
});

app.setActivationPolicy($.NSApplicationActivationPolicyAccessory);
const icon = $.NSStatusBar.systemStatusBar.statusItemWithLength($.NSVariableStatusItemLength);
icon.menu = menu;
icon.button.toolTip = options.tooltip;
if (options.icon) {
  const image = $.NSImage.alloc.initWithContentsOfFile(options.icon);
  image.size = $.NSMakeSize(16, 16);
  image.template = true;
  icon.button.image = image;
}

const input = $.NSFileHandle.fileHandleWithStandardInput;
const end = $.NSFileHandleReadToEndOfFileCompletionNotification;
$.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(target, 'ended:', end, input);
input.readToEndOfFileInBackgroundAndNotify;
print('shown');
app.run;
`;

/**
 * `$index` also counts separators, so that each `Tag` is a position in `options.menu`. `&` is
 * doubled because a single one would mark a shortcut letter: `A & B` becomes `A && B` and is drawn
 * as `A & B`. `Run` occupies the thread, so the input is read in the background and a timer checks
 * every 500 ms whether it has ended.
 */
const windowsScript = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$options = $env:TRAY | ConvertFrom-Json
$menu = New-Object Windows.Forms.ContextMenuStrip
for ($index = 0; $index -lt $options.menu.Count; $index++) {
  $item = $options.menu[$index]
  if ($item.kind -eq 'separator') {
    [void]$menu.Items.Add((New-Object Windows.Forms.ToolStripSeparator))
    continue
  }
  $entry = New-Object Windows.Forms.ToolStripMenuItem
  $entry.Text = $item.label.Replace('&', '&&')
  $entry.Tag = $index
  $entry.CheckOnClick = $item.kind -eq 'check'
  $entry.Checked = [bool]$item.isChecked
  $entry.add_Click({ param($clicked) [Console]::Out.WriteLine($clicked.Tag) })
  [void]$menu.Items.Add($entry)
}
$tray = New-Object Windows.Forms.NotifyIcon
$tray.Icon = [Drawing.SystemIcons]::Application
if ($options.icon) { $tray.Icon = [Drawing.Icon]::FromHandle((New-Object Drawing.Bitmap $options.icon).GetHicon()) }
$tray.Text = $options.tooltip
$tray.ContextMenuStrip = $menu
$tray.add_DoubleClick({ [Console]::Out.WriteLine('activate') })
$tray.Visible = $true
[Console]::Out.WriteLine('shown')

$end = (New-Object IO.StreamReader ([Console]::OpenStandardInput())).ReadToEndAsync()
$timer = New-Object Windows.Forms.Timer
$timer.Interval = 500
$timer.add_Tick({ if ($end.IsCompleted) { $tray.Dispose(); [Windows.Forms.Application]::Exit() } })
$timer.Start()
[Windows.Forms.Application]::Run()
`;

export class ScriptTray {
  isShown = false;
  readonly #script: ChildProcessByStdio<Writable, Readable, null>;

  /**
   * `click` receives a position in `options.menu`, separators included. An action after one
   * leading separator is reported as 1.
   */
  constructor(options: TrayOptions, click: (index: number) => void) {
    // PowerShell expects `-EncodedCommand` as Base64 of UTF-16LE text. This form also avoids
    // quoting a script of many lines on the command line.
    const encoded = Buffer.from(windowsScript, 'utf16le').toString('base64');
    // Every platform except macOS takes the second branch, which lets the test on Linux put its
    // own `powershell.exe` in the `PATH`. Windows Forms needs the single-threaded mode that `-STA`
    // selects.
    const [program, args] =
      process.platform === 'darwin'
        ? ['osascript', ['-l', 'JavaScript', '-e', macScript]]
        : ['powershell.exe', ['-NoProfile', '-STA', '-EncodedCommand', encoded]];
    // `JSON.stringify` drops the callbacks, so the script gets only data. The inherited error
    // stream shows the script's errors among those of the application.
    this.#script = spawn(program, args, {
      env: { ...process.env, TRAY: JSON.stringify(options) },
      stdio: ['pipe', 'pipe', 'inherit'],
      windowsHide: true,
    });
    createInterface({ input: this.#script.stdout }).on('line', (line) => {
      if (line === 'shown') this.isShown = true;
      else if (line === 'activate') options.onActivate();
      else click(Number(line));
    });
    // If the script cannot start or ends early, the application runs without an icon.
    this.#script.on('error', () => undefined);
    // Closing the input of a script that is already gone can raise a stream error, which would end
    // the application if nobody listened.
    this.#script.stdin.on('error', () => undefined);
    // `close` follows the end of the output, unlike `exit`, after which a last `shown` could still
    // arrive.
    this.#script.on('close', () => (this.isShown = false));
  }

  remove(): void {
    // Does not wait for the script, so `isShown` can stay true for a moment. The input also closes
    // if the application dies, so the script gets the same signal then.
    this.#script.stdin.end();
  }
}
