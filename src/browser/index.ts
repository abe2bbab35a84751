export { originOf, secureWindow } from './window-security.ts';
