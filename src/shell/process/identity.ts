import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  type Environment,
  parseDeployments,
  resolveEnvironment,
  resolveZavroEnvironment,
  userDataDirectoryName,
} from '../../common/environment.ts';
import type { Application } from '../../platform/index.ts';

/** The part of `Application` that the start script provides, too. */
type Identity = Pick<
  Application,
  'packaged' | 'directory' | 'resourcesDirectory' | 'path' | 'setName' | 'setUserDataDirectory'
>;

/** Returns the environment of this run. Throws if its name or its deployment file is invalid. */
export function chooseEnvironment(
  application: Identity,
  variables: Readonly<Record<string, string | undefined>>,
): Environment {
  const { packaged } = application;
  const name = resolveZavroEnvironment({
    packaged,
    variable: variables.ZAVRO_ENV,
    metadata: readPackagedMetadata(application),
  });
  const shipped = join(application.resourcesDirectory, 'deployment.json');
  const file = packaged ? shipped : (variables.ORVANE_DEPLOYMENT ?? shipped);
  const deployments = parseDeployments(JSON.parse(readFileSync(file, 'utf8')));
  if (!deployments) throw new Error(`${file} does not describe the three environments.`);
  return resolveEnvironment(name, deployments[name]);
}

function readPackagedMetadata({ packaged, directory }: Identity): unknown {
  if (!packaged) return undefined;
  try {
    return JSON.parse(readFileSync(join(directory, 'package.json'), 'utf8'));
  } catch (error) {
    console.warn('[desktop] could not read packaged metadata; assuming staging', error);
    return undefined;
  }
}

/** Sets the app's name and data folder. Call before anything is read or written. */
export function configureAppIdentity(application: Identity, { name, identity }: Environment): void {
  const folder = userDataDirectoryName(application.packaged, name, identity.dataDirectory);
  application.setName(identity.productName);
  application.setUserDataDirectory(join(application.path('appData'), folder));
}
