/*
 * Checks the marks, names and model lists of connections against the real tables and mark files,
 * with nothing mocked.
 */
import { expect, it } from 'vitest';
import { buildModelCatalog } from './model-catalog.ts';
import { getProviderDisplayName, getProviderIcon, providerIcons } from './provider-icons.ts';

// The address decides the first row, whatever its case, but not the third, whose type keeps its
// own mark.
it.each([
  ['openai_compat', 'https://OpenRouter.ai/api', null, 'openrouter'],
  ['openai_compat', 'https://example.com', null, 'openai'],
  ['anthropic', 'https://openrouter.ai/api', null, 'anthropic'],
  ['pi', null, 'openai-codex', 'openai'],
  ['pi_compat', 'https://example.com', 'groq', 'groq'],
  ['legacy', 'https://bedrock.example.com', null, 'aws'],
  ['pi', null, null, null],
  ['google', null, null, null],
])('%s at %s over %s has the mark %s', (type, address, upstream, mark) => {
  // A mark whose file is gone fails here: the map gives undefined, and `getProviderIcon` null.
  expect(getProviderIcon(type, address, upstream)).toBe(mark && providerIcons.get(mark));
});

it('names a provider by its address first', () => {
  expect(getProviderDisplayName('anthropic', 'http://ollama.local')).toBe('Ollama');
  expect(getProviderDisplayName('constructor')).toBe('constructor');
});

it('lists the models of signed-in connections, each group with the connection that pays', () => {
  const base = { name: 'Name', providerType: 'pi', isAuthenticated: true } as const;
  // `shared` is listed twice by `work` and counts once there; `home` comes later and so takes it
  // in the map. `expired` and `emptied` get no group, while `editor`, which has no list, gets the
  // default `auto`.
  const { groups, modelToConnection } = buildModelCatalog([
    { ...base, slug: 'work', piAuthProvider: 'openai', models: ['shared', 'shared'] },
    { ...base, slug: 'home', models: ['shared'] },
    { ...base, slug: 'expired', models: ['shared'], isAuthenticated: false },
    { ...base, slug: 'emptied', providerType: 'anthropic', models: [] },
    { ...base, slug: 'editor', providerType: 'cursor' },
  ]);
  expect(groups.map((group) => `${group.connectionSlug} ${group.provider}`)).toEqual([
    'work openai',
    'home pi',
    'editor cursor',
  ]);
  expect(groups[0]!.models).toHaveLength(1);
  expect(Object.fromEntries(modelToConnection)).toEqual({ shared: 'home', auto: 'editor' });
});

it('tells two versions of one family apart', () => {
  // Sonnet is alone in its family and keeps the short name. The two `small` ones share theirs, and
  // go by their ids for want of a known name.
  const models = ['claude-opus-4-8', 'claude-opus-4-7', 'claude-sonnet-4-6', 'lab/small', 'shop/small'];
  const { groups } = buildModelCatalog([
    { slug: 'work', name: 'Work', providerType: 'pi_compat', isAuthenticated: true, models },
  ]);
  expect(groups[0]?.models.map(({ name }) => name)).toEqual([
    'Opus 4.8',
    'Opus 4.7',
    'Sonnet',
    'lab/small',
    'shop/small',
  ]);
});
