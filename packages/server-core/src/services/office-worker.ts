/*
 * Runs one conversion on a worker thread and posts its result.
 */
import { parentPort, workerData } from 'node:worker_threads';
import { convertOfficeToMarkdown } from './office-to-markdown.ts';

parentPort!.postMessage(await convertOfficeToMarkdown(workerData));
