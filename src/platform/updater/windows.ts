import { realpath } from 'node:fs/promises';
import { isWithin, unlessMissing } from '../../common/files.ts';
import { isText, parseJson } from '../../common/records.ts';
import { PRINT_UTF8, powerShell } from '../desktop/power-shell.ts';
import type { SystemTools } from '../desktop/system-tools.ts';
import type { SystemTool } from '../platform.ts';

const QUERY_TIMEOUT_MS = 10_000;

const RUNNING_INSTALLERS = `${PRINT_UTF8}
$query = "Name LIKE 'zavro-desk%setup%.exe' OR Name LIKE 'Orvane-AI%.exe'"
$paths = @(Get-CimInstance Win32_Process -Filter $query | ForEach-Object {
  if (-not $_.ExecutablePath) { throw 'Installer process path unavailable' }
  $_.ExecutablePath
})
if ($paths.Count -gt 0) { ConvertTo-Json -Compress -InputObject $paths }`;

/**
 * Compares the publishers' names, because certificates are renewed. Prints the installer's version,
 * if it has one, as three numbers.
 */
const SAME_PUBLISHER = `
$names = foreach ($path in $env:RUNNING_APP, $env:DOWNLOADED_UPDATE) {
  $signature = Get-AuthenticodeSignature -LiteralPath $path
  if ($signature.Status -ne 'Valid') { throw "No valid signature: $($signature.Status)" }
  $signature.SignerCertificate.GetNameInfo('SimpleName', $false)
}
if (-not $names[0] -or $names[0] -cne $names[1]) { throw 'Signed by another publisher' }
$version = (Get-Item -LiteralPath $env:DOWNLOADED_UPDATE).VersionInfo
if ($version.ProductVersion) {
  '{0}.{1}.{2}' -f $version.ProductMajorPart, $version.ProductMinorPart, $version.ProductBuildPart
}`;

/** Returns the paths of all running installers of the app. */
export async function runningWindowsInstallers(tools: SystemTools): Promise<readonly string[]> {
  const output = (
    await tools.run(powerShell(RUNNING_INSTALLERS), AbortSignal.timeout(QUERY_TIMEOUT_MS))
  ).trim();
  if (output === '') return [];
  const value = parseJson(output)?.value;
  const paths = Array.isArray(value) ? value : [value];
  if (paths.every(isText)) return paths;
  throw new Error('Invalid installer process response');
}

/**
 * Returns whether one of the installers was started from the cache. Ignores installers that the
 * user has downloaded.
 */
export async function hasRunningInstaller(
  cacheRoot: string,
  paths: readonly string[],
): Promise<boolean> {
  if (paths.length === 0) return false;
  const root = await realpath(cacheRoot);
  for (const path of paths) {
    const program = await unlessMissing(realpath(path));
    if (program === undefined) continue;
    if (program !== root && isWithin(root, program)) return true;
  }
  return false;
}

/**
 * Rejects unless the installer and the running app have the same publisher. Returns the version in
 * the installer, or "".
 */
export async function requireSamePublisher(
  installer: string,
  runningApp: string,
  tools: SystemTools,
  signal: AbortSignal,
): Promise<string> {
  const command = powerShell(SAME_PUBLISHER, {
    RUNNING_APP: runningApp,
    DOWNLOADED_UPDATE: installer,
  });
  return (await tools.run(command, signal)).trim();
}

/** Returns the command that installs the update without any window, and then starts the app. */
export function silentInstaller(path: string): SystemTool {
  return { program: path, arguments: ['--updated', '/S', '--force-run'] };
}
