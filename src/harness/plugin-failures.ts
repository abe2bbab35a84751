import { isOneOf, isRecord, isText, isTextList, parseJsonObject } from '../common/records.ts';
import type { PluginStartupFailure } from './snapshot.ts';
import { PLUGIN_FAILURE_PREFIX, PLUGIN_FAILURE_VERSION, PLUGIN_STARTUP_PHASES } from './wire.ts';

/**
 * Parses the harness's report of plugins that did not start. If one entry is invalid, the whole
 * report is ignored, because it then comes from a harness with another format.
 */
export function parsePluginStartupFailures(
  line: string,
): readonly PluginStartupFailure[] | undefined {
  if (!line.startsWith(PLUGIN_FAILURE_PREFIX)) return undefined;
  const report = parseJsonObject(line.slice(PLUGIN_FAILURE_PREFIX.length));
  if (report?.version !== PLUGIN_FAILURE_VERSION) return undefined;
  if (!Array.isArray(report.failures) || report.failures.length === 0) return undefined;
  const failures = report.failures.map(parseFailure);
  return failures.every((failure) => failure !== undefined) ? failures : undefined;
}

function parseFailure(value: unknown): PluginStartupFailure | undefined {
  if (!isRecord(value)) return undefined;
  const { phase, entryId, module, chain, code, missingServices, message } = value;
  if (!isOneOf(PLUGIN_STARTUP_PHASES, phase) || !isText(entryId) || entryId === '')
    return undefined;
  if (!isText(module) || !isText(message) || !isTextList(chain)) return undefined;
  if (!isOptionalText(code)) return undefined;
  if (missingServices !== undefined && !isTextList(missingServices)) return undefined;
  const source = value.package === undefined ? undefined : parsePackage(value.package);
  if (value.package !== undefined && source === undefined) return undefined;
  return {
    phase,
    entryId,
    module,
    ...(source && { package: source }),
    chain,
    ...(code !== undefined && { code }),
    ...(missingServices && { missingServices }),
    message,
  };
}

function parsePackage(value: unknown): PluginStartupFailure['package'] {
  if (!isRecord(value)) return undefined;
  const { name, version, dir } = value;
  if (!isText(name) || name === '' || !isOptionalText(version) || !isOptionalText(dir)) {
    return undefined;
  }
  return { name, ...(version !== undefined && { version }), ...(dir !== undefined && { dir }) };
}

function isOptionalText(value: unknown): value is string | undefined {
  return value === undefined || isText(value);
}
