/** A small agent, run as a process of its own by the tests: one prompt to each model that the environment names. */
import { createAgentSession, ModelRuntime, SessionManager, SettingsManager } from '@earendil-works/pi-coding-agent';

const { AGENT_KEY: apiKey = '', AGENT_MODELS = '[]' } = process.env;
const endpoints = JSON.parse(AGENT_MODELS) as { api: string; baseUrl: string }[];

const modelRuntime = await ModelRuntime.create({ modelsPath: null, allowModelNetwork: false });
const toolInputs: unknown[] = [];
const errors: unknown[] = [];

for (const { api, baseUrl } of endpoints) {
  // Has to be set before the prompts below, because the interceptor reads it at each request. The
  // next turn of the loop replaces it.
  process.env.VELTO_PI_MODEL_API = api;
  modelRuntime.registerProvider(api, {
    baseUrl,
    apiKey,
    api: api as 'openai-completions',
    models: [
      {
        id: 'fake',
        name: 'fake',
        reasoning: false,
        input: ['text'],
        cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
        contextWindow: 100_000,
        maxTokens: 1000,
      },
    ],
  });
  // Retries are off so that a refused request ends the prompt with an error. A retry would ask the
  // fake server for one answer more than the test has scripted.
  const { session } = await createAgentSession({
    modelRuntime,
    model: modelRuntime.getModel(api, 'fake')!,
    noTools: 'builtin',
    sessionManager: SessionManager.inMemory(),
    settingsManager: SettingsManager.inMemory({ retry: { enabled: false } }),
    customTools: [
      {
        name: 'mcp__files__read',
        label: 'Read',
        description: 'Reads a file',
        parameters: {
          type: 'object',
          properties: { path: { type: 'string' } },
          required: ['path'],
          additionalProperties: false,
        },
        // Notes the arguments as the tool gets them, after the interceptor has worked on the
        // answer, so a metadata field left in them would show up in the output.
        async execute(_id, input) {
          toolInputs.push(input);
          return { content: [{ type: 'text', text: 'The content' }], details: undefined };
        },
      },
    ],
  });
  for (const text of ['Read it', 'And now fail']) {
    await session.prompt(text);
    const last = session.messages.findLast((message) => message.role === 'assistant');
    // `JSON.stringify` writes an undefined entry of an array as null, so a prompt without an error
    // still keeps its place in the list.
    errors.push(last?.errorMessage);
  }
  session.dispose();
}
// The test parses the whole standard output as one JSON value, so nothing else may be printed
// there.
console.log(JSON.stringify({ toolInputs, errors }));
