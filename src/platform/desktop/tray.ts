import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Log } from '../../common/log.ts';
import type { SystemName, TrayOptions } from '../platform.ts';
import { powerShell } from './tool-commands.ts';

/**
 * Writes a line for each choice: the item's place, or a word for the icon itself. Ends with its input, or
 * after the app.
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

/** Shows an icon beside the clock, until the answer is called. Only Windows has a place for it. */
export function showTray(
  { iconPath, tooltip, items, onClick }: TrayOptions,
  { system, log }: { readonly system: SystemName; readonly log: Log },
): () => void {
  if (system !== 'win32') return () => {};
  // A single dash is a line between the others.
  const labels = items.map((item) => (item === 'separator' ? '-' : item.label));
  const command = powerShell(TRAY, String(process.pid), iconPath, tooltip, labels.join('\n'));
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
  // It may have ended before.
  child.stdin.on('error', () => {});
  return () => child.stdin.end();
}
