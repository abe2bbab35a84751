export { cloudAttachmentTempDir } from './attachments/temp-folder.ts';
export { registerCloudSpace } from './cloud-space.ts';
export { cloudSpaceNavigate } from './page-api.ts';
export { registerAttachments } from './register-attachments.ts';
