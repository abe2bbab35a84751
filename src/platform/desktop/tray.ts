import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Log } from '../../common/log.ts';
import type { SystemName, TrayOptions } from '../platform.ts';
import { windowsScript } from './tool-commands.ts';

/**
 * Shows the icon and prints a line for each choice: the item's index, or "icon". Ends when its
 * input closes or the app has exited.
 */
const TRAY = `Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$icon = New-Object Windows.Forms.NotifyIcon
$picture = New-Object Drawing.Bitmap ([Drawing.Image]::FromFile($env:VALUE_2)), 32, 32
$icon.Icon = [Drawing.Icon]::FromHandle($picture.GetHicon())
$icon.Text = $env:VALUE_3
$menu = New-Object Windows.Forms.ContextMenuStrip
foreach ($label in $env:VALUE_4 -split "\`n") {
  $item = $menu.Items.Add($label)
  $item.Tag = $menu.Items.Count - 1
  $item.add_Click({ [Console]::Out.WriteLine($this.Tag) })
}
$icon.ContextMenuStrip = $menu
$icon.add_MouseClick({ if ($_.Button -eq 'Left') { [Console]::Out.WriteLine('icon') } })
$icon.Visible = $true
$ended = [Console]::OpenStandardInput().ReadAsync((New-Object byte[] 1), 0, 1)
$timer = New-Object Windows.Forms.Timer
$timer.Interval = 200
$timer.add_Tick({
  $runs = Get-Process -Id $env:VALUE_1 -ErrorAction SilentlyContinue
  if ($runs -and -not $ended.IsCompleted) { return }
  $icon.Dispose()
  [Windows.Forms.Application]::Exit()
})
$timer.Start()
[Windows.Forms.Application]::Run()`;

/**
 * Shows an icon in the notification area. Returns a function that removes it. Does nothing on
 * systems other than Windows.
 */
export function showTray(
  { iconPath, tooltip, items, onClick }: TrayOptions,
  { system, log }: { readonly system: SystemName; readonly log: Log },
): () => void {
  if (system !== 'win32') return () => {};
  // A single hyphen is a separator.
  const labels = items.map((item) => (item === 'separator' ? '-' : item.label));
  const command = windowsScript(TRAY, String(process.pid), iconPath, tooltip, labels.join('\n'));
  const child = spawn(command.program, command.arguments, {
    env: { ...process.env, ...command.environment },
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
  });
  child.once('error', (error) => log(`[platform] there is no tray icon: ${error.message}`));
  createInterface({ input: child.stdout }).on('line', (line) => {
    const item = items[Number(line)];
    if (line === 'icon') onClick();
    else if (item && item !== 'separator') item.run();
  });
  // The process may have ended already.
  child.stdin.on('error', () => {});
  return () => child.stdin.end();
}
