/** In an agent's workspace, the folder with what the app has put there from the team's channels. */
export const CLOUD_SPACE_LOCAL_FOLDER = '来自频道';

/** How the folders there begin that hold a cloud file each; six random characters follow. */
export const MY_FILES_COPY_PREFIX = 'my-files-';
