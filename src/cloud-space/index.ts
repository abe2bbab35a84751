export { cloudAttachmentTempDir } from './attachments/temp-folder.ts';
export { cloudSpaceNavigate } from './channels.ts';
export { registerCloudSpace } from './cloud-space.ts';
export { registerAttachments } from './register-attachments.ts';
