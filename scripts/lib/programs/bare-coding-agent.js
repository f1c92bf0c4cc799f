// The coding agent's library with nothing of ours around it: one prompt, its text on standard output. It then stays.
import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// This has to come before the library loads, which is why that is imported dynamically: a static
// import would be evaluated first.
enableCompileCache(join(import.meta.dirname, '../../../.cache/compiled'));
const { createAgentSession, ModelRuntime, SessionManager } = await import('@earendil-works/pi-coding-agent');

const modelRuntime = await ModelRuntime.create({ modelsPath: null, allowModelNetwork: false });
const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
// The models are asked for at the address in the first argument, in the OpenAI completions format.
modelRuntime.registerProvider('fake', {
  baseUrl: process.argv[2],
  apiKey: 'key',
  api: 'openai-completions',
  models: [
    { id: 'fake', name: 'fake', reasoning: false, input: ['text'], cost, contextWindow: 99_000, maxTokens: 999 },
  ],
});
const model = modelRuntime.getModel('fake', 'fake');
const { session } = await createAgentSession({ modelRuntime, model, sessionManager: SessionManager.inMemory() });
session.subscribe((event) => process.stdout.write(event.assistantMessageEvent?.delta ?? ''));
// Reading standard input keeps the process alive after the answer, for as long as that input stays
// open.
process.stdin.resume();
await session.prompt('Hello');
