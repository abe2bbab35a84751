import { isMap, isSeq, type Node, type YAMLMap } from 'yaml';
import { keyName, parseYamlText, type YamlText } from './yaml-text.ts';

/** The only model provider. The app tells the harness its models at each launch. */
export const GATEWAY_PROVIDER = 'zavro-gateway';
/** The plugin of the harness that manages model providers. */
const PI_AI_ENTRY = 'llm-pi-ai';

/** A map of plugins, or a list of rows, of which those with the plugin's id configure it. */
export type ProviderFileKind = 'legacy-settings' | 'profile-patch';

export interface PrunedText {
  readonly text: string;
  readonly removedProviders: readonly string[];
  /** True if the gateway had a stored list of models. */
  readonly removedGatewayModels: boolean;
}

/** Removes all model providers but the gateway. Throws if this would damage other settings. */
export function pruneProviderText(
  kind: ProviderFileKind,
  text: string,
): 'unparseable' | 'unchanged' | PrunedText {
  const yaml = parseYamlText(text);
  if (!yaml) return 'unparseable';
  const removedProviders: string[] = [];
  let removedGatewayModels = false;

  for (const section of piAiSections(kind, yaml)) {
    const providers = section.get('providers', true);
    if (!isMap(providers)) continue;
    for (const provider of [...providers.items]) {
      const name = keyName(provider.key);
      if (name !== GATEWAY_PROVIDER) {
        yaml.remove(providers, provider);
        removedProviders.push(name ?? '(unnamed)');
      } else if (isMap(provider.value) && provider.value.has('models')) {
        yaml.removeKey(provider.value, 'models');
        removedGatewayModels = true;
        if (provider.value.items.length === 0) yaml.remove(providers, provider);
      }
    }
    if (providers.items.length === 0) yaml.removeKey(section, 'providers');
  }
  if (removedProviders.length === 0 && !removedGatewayModels) return 'unchanged';
  dropEmptied(kind, yaml);
  return { text: yaml.toString(), removedProviders, removedGatewayModels };
}

/** Returns the maps that configure the plugin. */
function piAiSections(kind: ProviderFileKind, { contents }: YamlText): readonly YAMLMap[] {
  const sections =
    kind === 'legacy-settings'
      ? [isMap(contents) && contents.get(PI_AI_ENTRY, true)]
      : piAiRows(contents).map((row) => row.get('config', true));
  return sections.filter((section) => isMap(section));
}

/** Skips rows that insert the plugin, because they are not the user's settings. */
function piAiRows(contents: Node | null): readonly YAMLMap[] {
  const rows: readonly unknown[] = isSeq(contents) ? contents.items : [];
  return rows
    .filter((row) => isMap(row))
    .filter((row) => row.get('id') === PI_AI_ENTRY && !row.has('insert'));
}

function dropEmptied(kind: ProviderFileKind, yaml: YamlText): void {
  const { contents } = yaml;
  const isEmpty = (value: unknown) => isMap(value) && value.items.length === 0;
  if (kind === 'legacy-settings') {
    if (isMap(contents) && isEmpty(contents.get(PI_AI_ENTRY, true))) {
      yaml.removeKey(contents, PI_AI_ENTRY);
    }
    return;
  }
  for (const row of piAiRows(contents)) {
    if (!isEmpty(row.get('config', true))) continue;
    yaml.removeKey(row, 'config');
    const isRedundant = row.items.every(({ key }) => ['id', 'name'].includes(keyName(key) ?? ''));
    if (isSeq(contents) && isRedundant) yaml.remove(contents, row);
  }
}
