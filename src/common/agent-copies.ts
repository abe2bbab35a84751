/** Folder in an agent's workspace for files that the app copied from the team's channels. */
export const CLOUD_SPACE_LOCAL_FOLDER = '来自频道';

/** Prefix of folders in an agent's workspace that hold a cloud file. Six more characters follow. */
export const MY_FILES_COPY_PREFIX = 'my-files-';
