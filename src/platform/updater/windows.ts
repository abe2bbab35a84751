import { realpath } from 'node:fs/promises';
import { win32 } from 'node:path';
import { isWithin, unlessMissing } from '../../common/files.ts';
import { isText, parseJson } from '../../common/records.ts';
import type { SystemTools } from '../desktop/system-tools.ts';
import type { SystemTool } from '../platform.ts';

const QUERY_LIMIT_MS = 10_000;

/** Answers in UTF-8: a person's name in a path may be Chinese. */
const RUNNING_INSTALLERS = `
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$query = "Name LIKE 'zavro-desk%setup%.exe' OR Name LIKE 'Orvane-AI%.exe'"
$paths = @(Get-CimInstance Win32_Process -Filter $query | ForEach-Object {
  if (-not $_.ExecutablePath) { throw 'Installer process path unavailable' }
  $_.ExecutablePath
})
if ($paths.Count -gt 0) { ConvertTo-Json -Compress -InputObject $paths }`;

/**
 * Certificates are renewed. The name in them stays. Answers the installer's own version, if it has any:
 * its numbers alone, as Windows keeps them.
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

/** Where the programs lie of all installers of the app that run now. */
export async function runningWindowsInstallers(tools: SystemTools): Promise<readonly string[]> {
  const output = (
    await tools.run(powerShell(RUNNING_INSTALLERS), AbortSignal.timeout(QUERY_LIMIT_MS))
  ).trim();
  if (output === '') return [];
  const value = parseJson(output)?.value;
  const paths = Array.isArray(value) ? value : [value];
  if (paths.every(isText)) return paths;
  throw new Error('Invalid installer process response');
}

/** One that the person has downloaded and started is none of ours. */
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
 * Rejects unless whoever signed the running app has signed the installer. Answers the version that it
 * says it has, if it says any.
 */
export async function requireSamePublisher(
  installer: string,
  runningApp: string,
  tools: SystemTools,
  signal: AbortSignal,
): Promise<string> {
  const environment = { RUNNING_APP: runningApp, DOWNLOADED_UPDATE: installer };
  return (await tools.run({ ...powerShell(SAME_PUBLISHER), environment }, signal)).trim();
}

/** Silent, and starts the app when it is done. */
export function silentInstaller(path: string): SystemTool {
  return { program: path, arguments: ['--updated', '/S', '--force-run'] };
}

function powerShell(script: string): SystemTool {
  const system = process.env.SystemRoot ?? 'C:\\Windows';
  const whole = `$ErrorActionPreference = 'Stop'\n$ProgressPreference = 'SilentlyContinue'\n${script}`;
  return {
    program: win32.join(system, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    arguments: [
      '-NoProfile',
      '-NonInteractive',
      '-EncodedCommand',
      Buffer.from(whole, 'utf16le').toString('base64'),
    ],
  };
}
