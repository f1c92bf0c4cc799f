import { parentPort, workerData } from 'node:worker_threads';

export type Verdict = { valid: true } | { valid: false; error: string };

// Named by a variable, or their types would bring the browser's globals into all of the server's code.
const load = (name: string) => import(name);

// Without a window at its import Mermaid refuses correct diagrams, since it can't clean their labels.
const { Window } = await load('happy-dom');
const settings = {
  disableJavaScriptFileLoading: true,
  disableCSSFileLoading: true,
  navigation: { disableChildFrameNavigation: true },
};
const page = new Window({ settings });
Object.assign(globalThis, { window: page, document: page.document });
const { default: mermaid } = await load('mermaid');

async function judge(source: string): Promise<Verdict> {
  try {
    await mermaid.parse(source);
    return { valid: true };
  } catch (error) {
    return { valid: false, error: error instanceof Error ? error.message : 'Unknown parse error' };
  }
}

parentPort!.postMessage(await judge(workerData));
