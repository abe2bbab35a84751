export function installedBrowsers(
  system?: NodeJS.Platform,
  environment?: NodeJS.ProcessEnv,
): readonly string[];
