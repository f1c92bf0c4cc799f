/*
 * Follows a key from the form through submitKeyForm and connectWithKey to the request that reaches
 * the desktop API, which is replaced by mocks. Most cases turn on which server a key may go to,
 * what an edit keeps and which slug is written. Local models and an abandoned sign-in share the
 * same saving step and are covered here too. The last tables check the form's output and the
 * choice of tiers without any API.
 */
import type { LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import { afterEach, expect, test, vi } from 'vitest';
import { changeBaseUrl, createKeyForm, selectPreset, type KeyForm } from '../api-key/key-form.ts';
import { submitKeyForm } from '../api-key/submit-helpers.ts';
import { resolveTierModels } from '../api-key/tier-models.ts';
import type { ApiKeyMethod, ApiKeySubmitData } from '../records.ts';
import { connectLocalModel, connectWithKey } from './connect-with-key.ts';
import { getEditInitialValues, getSetupMethodForConnection } from './setup-mapping.ts';
import { signInWithChatGpt } from './sign-in.ts';

afterEach(() => void vi.unstubAllGlobals());

/**
 * Both list calls answer from the same connections, so the used slugs agree with the stored
 * records. Each accepting call gets a mock of its own, which lets a test tell a save from a trial.
 */
function serve(...connections: Partial<LlmConnectionWithStatus>[]) {
  const accept = () => vi.fn(async (_request: unknown) => ({ success: true }));
  const api = {
    listLlmConnectionsWithStatus: async () => connections,
    getUsedLlmConnectionSlugs: async () => connections.map(({ slug }) => slug),
    setupLlmConnection: accept(),
    testLlmConnectionSetup: accept(),
    testLlmConnection: accept(),
    startChatGptOAuth: accept(),
  };
  vi.stubGlobal('desktopAPI', api);
  return api;
}

const { signal } = new AbortController();
const fresh = createKeyForm('pi_api_key');
const GATEWAY = { slug: 'a', providerType: 'anthropic', baseUrl: 'https://gateway.test', models: ['m'] };
const GROQ = { slug: 'a', providerType: 'pi', piAuthProvider: 'groq' };

/**
 * Takes the path of a real edit: the stored record fills the form, `change` plays the user, and
 * the submitted data goes to connectWithKey. The record must have the slug `a`, or it would not be
 * found as the stored one. `done` is handed back unawaited so that a test can expect its
 * rejection.
 */
function edit(record: object, change: (form: KeyForm) => KeyForm) {
  const stored = record as LlmConnectionWithStatus;
  const method = getSetupMethodForConnection(stored) as ApiKeyMethod;
  const form = createKeyForm(method === 'pi_api_key' ? method : 'anthropic', getEditInitialValues(stored));
  const api = serve(stored);
  const data = submitKeyForm(change(form)) as ApiKeySubmitData;
  return { api, done: connectWithKey({ signal, editingSlug: 'a' }, method, data) };
}

// Although the method passed in is `pi_api_key`, a key for Anthropic without an address is saved
// as a Claude connection, hence the base `anthropic-api`. That slug is taken and number 3 too, so
// the gap at 2 is filled. The blanks around the key are gone.
test('a new key takes the lowest free slug', async () => {
  const api = serve({ slug: 'anthropic-api' }, { slug: 'anthropic-api-3' });
  await connectWithKey({ signal }, 'pi_api_key', submitKeyForm({ ...fresh, apiKey: ' k ' }) as ApiKeySubmitData);
  expect(api.setupLlmConnection).toHaveBeenCalledWith({ slug: 'anthropic-api-2', credential: 'k', baseUrl: null });
});

// The request has to say null for the address. `updateOnly` shows that it was sent as an edit.
test('a new key for the provider itself takes the stored address away', async () => {
  const { api, done } = edit(GATEWAY, (form) => ({ ...selectPreset(form, 'anthropic'), apiKey: 'new' }));
  await done;
  expect(api.setupLlmConnection.mock.calls).toMatchObject([[{ baseUrl: null, credential: 'new', updateOnly: true }]]);
});

// No case enters a key, and each one leads away from the stored server: to another address, to the
// provider itself, to another provider. The refusal has to come before anything is saved. The
// titles show only the case number because the changes are functions.
test.each([
  [GATEWAY, (form: KeyForm) => changeBaseUrl(form, 'https://other.test')],
  [GATEWAY, (form: KeyForm) => selectPreset(form, 'anthropic')],
  [GROQ, (form: KeyForm) => selectPreset(form, 'mistral')],
])('a stored key never goes to another server (%#)', async (stored, change) => {
  const { api, done } = edit(stored, change);
  await expect(done).rejects.toThrow();
  expect(api.setupLlmConnection).not.toHaveBeenCalled();
});

// Without a key in the form the trial can only name the connection, so it runs by slug after the
// save and uses what is stored there.
test.each([GATEWAY, GROQ])('an edit without a key keeps key and backend of $providerType', async (stored) => {
  const { api, done } = edit(stored, (form) => form);
  await done;
  expect(api.setupLlmConnection.mock.calls).toMatchObject([[{ credential: undefined, customEndpoint: undefined }]]);
  expect(api.testLlmConnection).toHaveBeenCalledWith('a');
});

// The form knows `m` only as an id, yet its stored record with the image support comes back. `n`
// is new and stays a bare id, and as the first one typed it becomes the default.
test('the models that are named for a gateway to Claude are saved, with what is known of them', async () => {
  const seeing = { id: 'm', supportsImages: true };
  const { api, done } = edit({ ...GATEWAY, models: [seeing] }, (form) => ({ ...form, modelText: 'n, m' }));
  await done;
  const models = { models: ['n', seeing], defaultModel: 'n', customEndpoint: undefined };
  expect(api.setupLlmConnection.mock.calls).toMatchObject([[models]]);
});

// The default is the second model here, so a save that simply took the first of the list would
// fail.
test('a new key leaves the chosen default model', async () => {
  const stored = { slug: 'a', providerType: 'anthropic', models: ['big', 'small'], defaultModel: 'small' };
  const { api, done } = edit(stored, (form) => ({ ...form, apiKey: 'new' }));
  await done;
  expect(api.setupLlmConnection.mock.calls).toMatchObject([[{ credential: 'new', defaultModel: 'small' }]]);
});

test('the address of a local model may lack the scheme and have the version, but not be elsewhere', async () => {
  const api = serve();
  const model = { model: 'm', models: ['m'] };
  await connectLocalModel({ signal }, { ...model, baseUrl: 'localhost:11434/v1/' });
  expect(api.setupLlmConnection.mock.calls).toMatchObject([[{ baseUrl: 'http://localhost:11434' }]]);
  await expect(connectLocalModel({ signal }, { ...model, baseUrl: 'http://192.168.1.5:11434' })).rejects.toThrow();
  expect(api.setupLlmConnection).toHaveBeenCalledOnce();
});

// The mock aborts while the sign-in is under way and still reports success. Only the check of the
// signal just before the save can stop it then.
test('a sign-in that ends after it was left adds no connection', async () => {
  const api = serve();
  const left = new AbortController();
  api.startChatGptOAuth.mockImplementation(async () => {
    left.abort();
    return { success: true };
  });
  await expect(signInWithChatGpt({ signal: left.signal })).rejects.toThrow();
  expect(api.setupLlmConnection).not.toHaveBeenCalled();
});

// An expected `field` stands for a refusal that points at that input; the other objects are part
// of the data handed over. The same address with `/v1` keeps its path for `openai-completions` but
// loses it with the API of a fresh form. A list of nothing but commas and blanks names no model,
// and a blank region falls back to the default one.
test.each<[KeyForm, object]>([
  [selectPreset(fresh, 'minimax-global'), { piAuthProvider: 'minimax', baseUrl: undefined }],
  [selectPreset(fresh, 'manifest'), { customEndpoint: { api: 'openai-completions' }, models: ['auto'] }],
  [selectPreset(fresh, 'custom'), { field: 'baseUrl' }],
  ...['own.test/v1', 'own.test/v1/chat/completions'].map((address): [KeyForm, object] => [
    { ...changeBaseUrl(fresh, address), customApi: 'openai-completions' },
    { baseUrl: 'https://own.test/v1' },
  ]),
  [changeBaseUrl(fresh, 'own.test/v1'), { baseUrl: 'https://own.test' }],
  [{ ...changeBaseUrl(fresh, 'https://own.test'), modelText: ' , ' }, { field: 'modelText' }],
  [changeBaseUrl(selectPreset(fresh, 'azure-openai-responses'), 'https://own.test'), { field: 'modelText' }],
  [selectPreset(fresh, 'amazon-bedrock'), { field: 'accessKeyId' }],
  [
    { ...selectPreset(fresh, 'amazon-bedrock'), bedrockAuthMethod: 'environment', awsRegion: ' ' },
    { awsRegion: 'us-east-1' },
  ],
])('the form hands over or refuses (%#)', (form, expected) => expect(submitKeyForm(form)).toMatchObject(expected));

// Each letter is a model. Of `abc` with `bx` saved, `b` keeps the first tier, `x` isn't offered
// and gives way to the default `b`, and the third tier has nothing saved, so it takes the last
// model, `c`.
test.each([
  ['a', '', 'aaa'],
  ['ab', '', 'aab'],
  ['abcde', '', 'ace'],
  ['abc', 'cba', 'cba'],
  ['abc', 'bx', 'bbc'],
])('of the models %s, with "%s" saved, the tiers are %s', (ids, saved, tiers) => {
  const models = ids.split('').map((id) => ({ id }));
  expect(resolveTierModels(models, saved.split('')).join('')).toBe(tiers);
});

// The same model may fill two tiers, so the stored list must keep its duplicate. Reduced to `a`
// and `b`, it would leave the cheap tier without a saved id, which would then become `c`.
test('an edit of a connection finds the model of each tier again', () => {
  const { models } = submitKeyForm(selectPreset(fresh, 'groq'), ['a', 'b', 'b']) as ApiKeySubmitData;
  const stored = { ...GROQ, models, modelSelectionMode: 'userDefined3Tier' } as LlmConnectionWithStatus;
  const offered = ['a', 'b', 'c'].map((id) => ({ id }));
  expect(resolveTierModels(offered, getEditInitialValues(stored).models)).toEqual(['a', 'b', 'b']);
});
