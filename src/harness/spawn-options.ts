import { existsSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import type { GatewayBrokerConnection, ModelProfile } from '../account/gateway/connection.ts';
import { SHIM_FOLDER } from './command-shims.ts';
import { type HarnessServices, serverVariables } from './services.ts';
import type { EnvironmentVariables } from './shell-environment.ts';

export interface HarnessSpawnSettings extends Omit<HarnessServices, 'gatewayBrokerConnection'> {
  readonly gatewayBroker?: GatewayBrokerConnection | undefined;
  readonly environment: EnvironmentVariables;
  readonly platform?: NodeJS.Platform;
}

export interface HarnessSpawnOptions {
  readonly cwd: string;
  readonly env: EnvironmentVariables;
  readonly stdio: ['pipe', 'pipe', 'pipe'];
  /**
   * On Windows, the harness gets a hidden console. It must not be `detached` there: without a console,
   * each command of the agent would open a window.
   */
  readonly windowsHide: true;
}

/**
 * Environment variable that tells the executable of an app bundle to run a script instead of the app.
 * No program reads it yet, because the app's executable is Node.js, which always runs a script.
 */
export const RUN_AS_SCRIPT_SWITCH = 'ORVANE_RUN_AS_SCRIPT';

/** Installed files that are needed to start a harness. */
export interface InstalledHarness {
  readonly ravkEntryPath: string;
  readonly hostExecutablePath: string;
  /** Runs first in the harness's process, and reports why the harness could not start. */
  readonly nodeEntryPath: string;
  readonly ravkPatchPath: string;
}

/** Returns an error message if an installed file is missing. */
export function findMissingFile(installed: InstalledHarness): string | undefined {
  const files = {
    'Harness entry': installed.ravkEntryPath,
    'Harness host executable': installed.hostExecutablePath,
    'Harness diagnostic entry': installed.nodeEntryPath,
    'Desktop patch': installed.ravkPatchPath,
  };
  const missing = Object.entries(files).find(([, path]) => !existsSync(path));
  return missing && `${missing[0]} was not found: ${missing[1]}`;
}

export function harnessHostExecutable(
  platform: NodeJS.Platform,
  runtimePath: string,
  appExecutablePath: string,
): string {
  return platform === 'darwin' ? appExecutablePath : runtimePath;
}

/** Returns the patch files for this launch. The private one may be missing. */
export function launchPatchOverlays(options: {
  readonly ravkPatchPath: string;
  readonly ravkPrivatePatchPath?: string;
}): readonly string[] {
  const { ravkPatchPath, ravkPrivatePatchPath } = options;
  return ravkPrivatePatchPath && existsSync(ravkPrivatePatchPath)
    ? [ravkPatchPath, ravkPrivatePatchPath]
    : [ravkPatchPath];
}

export function buildNodeArguments(
  nodeEntryPath: string,
  ravkEntryPath: string,
  port: number,
  patchPaths: readonly string[],
  profile: string,
): readonly string[] {
  return [
    '--expose-internals',
    nodeEntryPath,
    ravkEntryPath,
    ...buildHarnessArguments(port, patchPaths, profile),
  ];
}

function buildHarnessArguments(
  port: number,
  patchPaths: readonly string[],
  profile: string,
): readonly string[] {
  return [
    ...(profile === 'web' ? ['web'] : ['--profile', profile]),
    ...patchPaths.flatMap((path) => ['--patch', path]),
    '--no-open',
    '--host',
    '127.0.0.1',
    '--port',
    String(port),
  ];
}

export function buildHarnessSpawnOptions(
  launchDirectory: string,
  home: string,
  settings: HarnessSpawnSettings,
): HarnessSpawnOptions {
  const platform = settings.platform ?? process.platform;
  return {
    cwd: launchDirectory,
    env: childEnvironment(home, settings, platform),
    stdio: ['pipe', 'pipe', 'pipe'],
    windowsHide: true,
  };
}

/**
 * Returns the inherited variables, overridden by those of this launch. Variables that are undefined
 * are not inherited, because they could lead the harness to a server of another run.
 */
function childEnvironment(
  home: string,
  settings: HarnessSpawnSettings,
  platform: NodeJS.Platform,
): EnvironmentVariables {
  const { environment, gatewayBroker, assistantMaterials } = settings;
  const { join, delimiter } = platform === 'win32' ? win32 : posix;
  const searchPath = [join(home, SHIM_FOLDER), resolveEnvironmentPath(environment, platform)];
  const own: EnvironmentVariables = {
    RAVK_HOME: home,
    NO_COLOR: '1',
    // Programs would ignore `NO_COLOR`. Secrets between color codes could then reach the log.
    FORCE_COLOR: undefined,
    [RUN_AS_SCRIPT_SWITCH]: platform === 'darwin' ? '1' : undefined,
    npm_config_side_effects_cache: 'false',
    PNPM_CONFIG_SIDE_EFFECTS_CACHE: 'false',
    NODE_COMPILE_CACHE: environment.NODE_COMPILE_CACHE || join(home, 'cache', 'compile-cache'),
    RAVK_TELEMETRY_DISABLED: '1',
    // Always empty, so that the harness finds no skills and prompts of other programs.
    RAVK_AGENTS_HOME: join(home, '.agents'),
    [platform === 'win32' ? 'Path' : 'PATH']: searchPath.filter(Boolean).join(delimiter),
    ...proxyExceptions(environment),
    ...serverVariables(settings),
    RAVK_GATEWAY_BROKER_MODELS: gatewayBroker && serializeModels(gatewayBroker.models, platform),
    RAVK_WORKFLOW_SOURCES_REQUIRED: '1',
    RAVK_DESKTOP_MATERIALS_SECRET: assistantMaterials?.secret,
    RAVK_DESKTOP_USER_DATA: assistantMaterials?.userData,
    RAVK_BUNDLED_SKILL_DIR: settings.builtinSkillsDir,
    // Set by old builds only.
    RAVK_DESKTOP_HOST_PORT: undefined,
    RAVK_DESKTOP_HOST_RESOLVED: undefined,
  };
  // Windows ignores upper and lower case in variable names.
  const normalize = (name: string) => (platform === 'win32' ? name.toUpperCase() : name);
  const ownNames = new Set(Object.keys(own).map(normalize));
  const inherited = Object.entries(environment).filter(([name]) => !ownNames.has(normalize(name)));
  return { ...Object.fromEntries(inherited), ...own };
}

/** Excludes this machine from the user's proxy, which could not reach its servers. */
function proxyExceptions(environment: EnvironmentVariables): EnvironmentVariables {
  const excluded = environment.no_proxy || environment.NO_PROXY;
  const usesProxy = Object.entries(environment).some(
    ([name, value]) => value && /^(?:https?|all)_proxy$/i.test(name),
  );
  // An asterisk excludes all addresses, and is only valid alone.
  if (!usesProxy || excluded === '*') return {};
  const addresses = [excluded, '127.0.0.1', 'localhost'].filter(Boolean).join();
  return { no_proxy: addresses, NO_PROXY: addresses };
}

/**
 * Serializes the models. Leaves out those that do not fit, because no process starts with a longer
 * variable.
 */
function serializeModels(models: readonly ModelProfile[], platform: NodeJS.Platform): string {
  let remainingBytes = platform === 'win32' ? 32_000 : 128_000;
  const serialized = models
    .map((model) => JSON.stringify(model))
    .filter((model) => {
      const size = Buffer.byteLength(model) + 1;
      if (size > remainingBytes) return false;
      remainingBytes -= size;
      return true;
    });
  return `[${serialized.join()}]`;
}

function resolveEnvironmentPath(
  environment: EnvironmentVariables,
  platform: NodeJS.Platform,
): string {
  if (platform !== 'win32') return environment.PATH ?? '';
  const anyCase = Object.keys(environment).filter((name) => name.toLowerCase() === 'path');
  const found = ['Path', 'PATH', ...anyCase].find((name) => environment[name]);
  return (found && environment[found]) ?? '';
}
