import { registerMyFiles, registerTeamSpace } from '../../library/index.ts';
import type { House } from '../house.ts';

/** The cloud files of the person and of their team, for them and for their agent. */
export function startLibrary(house: House): void {
  const { platform, environment, userData, account, window, requests, log } = house;
  const options = {
    appOrigin: environment.auth.appOrigin,
    session: account.session,
    request: platform.request,
    userData,
    requests,
    push: window.push,
    log,
  };
  registerMyFiles(options);
  registerTeamSpace(options);
}
