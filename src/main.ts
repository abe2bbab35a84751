import { createPlatform } from './platform/index.ts';
import { runApp } from './shell/index.ts';

runApp(createPlatform());
