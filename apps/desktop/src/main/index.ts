import { startApplication } from './application.ts';

await startApplication(process.argv.slice(2));
