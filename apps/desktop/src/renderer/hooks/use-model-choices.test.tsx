/*
 * Checks how the hook picks a model, with the connections and workspace defaults handed in through
 * the app shell context. One test follows the order of choice for an existing chat, the other the
 * default for a new one.
 */
import type { LlmConnectionWithStatus } from '@velto/shared/config/llm/llm-connections';
import { renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { AppShellProvider, type AppShellContextType } from '../context/AppShellContext.tsx';
import { useModelChoices } from './use-model-choices.ts';

const connection = (slug: string, defaultModel: string) =>
  ({
    slug,
    defaultModel,
    name: slug,
    providerType: 'pi_compat',
    models: [defaultModel],
    isAuthenticated: true,
  }) as const;

test('a chat without a model of its own runs on that of its connection, else on the usual one', () => {
  // The usual connection stands second, so a fallback that just took the first entry would answer
  // 'llama' and fail the last check.
  const llmConnections = [
    connection('own', 'llama'),
    connection('usual', 'qwen'),
  ] as unknown as LlmConnectionWithStatus[];
  const shell = { llmConnections, workspaceDefaultLlmConnection: 'usual' } as unknown as AppShellContextType;
  const { result } = renderHook(useModelChoices, {
    wrapper: ({ children }) => <AppShellProvider value={shell}>{children}</AppShellProvider>,
  });
  const { modelOf } = result.current;
  expect(modelOf({ model: 'phi', llmConnection: 'own' })).toBe('phi');
  expect(modelOf({ llmConnection: 'own' })).toBe('llama');
  // No connection has the slug 'gone', so the usual one steps in and its default, 'qwen', is the
  // answer.
  expect(modelOf({ llmConnection: 'gone' })).toBe('qwen');
});

test('a new task begins with the model that was chosen for the workspace', () => {
  // 'phi' has to be among the models of the connection: a workspace model that its group lacks is
  // passed over for the connection's default, 'qwen'.
  const usual = { ...connection('usual', 'qwen'), models: ['qwen', 'phi'] };
  const shell = { llmConnections: [usual], workspaceDefaultLlmConnection: 'usual', workspaceDefaultModel: 'phi' };
  const { result } = renderHook(useModelChoices, {
    wrapper: ({ children }) => (
      <AppShellProvider value={shell as unknown as AppShellContextType}>{children}</AppShellProvider>
    ),
  });
  expect(result.current).toMatchObject({ defaultModel: 'phi', defaultConnection: 'usual' });
});
