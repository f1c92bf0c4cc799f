import { expect, test } from 'vitest';
import {
  BEDROCK_MODEL_MAP,
  BEDROCK_TO_BARE,
  DEFAULT_MODEL,
  getModelDisplayName,
  getModelShortName,
  getProviderLabel,
  isClaudeModel,
  isDeprecatedClaudeOpus46Model,
  toBedrockNativeId,
} from './models.ts';

test('the tables of Bedrock ids are whole', () => {
  expect(Object.keys(BEDROCK_TO_BARE)).toHaveLength(34);
  expect(Object.keys(BEDROCK_MODEL_MAP)).toHaveLength(16);
  expect(DEFAULT_MODEL).toBe('claude-opus-5');
});

test.each([
  ['claude-haiku-4-5-20251001', 'Haiku 4.5', 'Haiku'],
  ['claude-sonnet-4-5-20250929', 'Sonnet 4.5', 'Sonnet 4.5'],
  ['eu.anthropic.claude-sonnet-4-5-20250929-v1:0', 'Sonnet 4.5', 'Sonnet 4.5'],
  ['claude-opus-4-6', 'Opus 4.8', 'Opus 4.8'],
  ['gpt-5', 'Gpt 5', 'Gpt 5'],
  ['o3', 'O3', 'O3'],
  ['openai/gpt-5.2-codex', 'Openai/gpt 5.2.codex', 'gpt-5.2-codex'],
  ['pi/', 'Pi/', 'pi/'],
  ['', '', ''],
])('%j is shown as %j, shortly %j', (id, name, shortName) => {
  expect(getModelDisplayName(id)).toBe(name);
  expect(getModelShortName(id)).toBe(shortName);
});

test.each([
  ['claude-opus-4-6', 'eu', 'eu.anthropic.claude-opus-4-8'],
  ['claude-opus-4-8', undefined, 'us.anthropic.claude-opus-4-8'],
  ['anthropic.claude-haiku-4-5-20251001-v1:0', 'us', 'us.anthropic.claude-haiku-4-5-20251001-v1:0'],
  ['gpt-5', 'eu', 'gpt-5'],
])('Bedrock serves %s in %s as %s', (id, region, native) => expect(toBedrockNativeId(id, region)).toBe(native));

test('knows Claude models in every spelling', () => {
  const claude = ['claude-opus-5', 'pi/claude-opus-5', 'anthropic/claude-opus-5', 'pi/us.anthropic.claude-opus-4-8'];
  expect(claude.every(isClaudeModel)).toBe(true);
  expect(['gpt-5', 'my-claude-opus', 'pi/openai/gpt-5'].some(isClaudeModel)).toBe(false);
  const retired = ['PI/Claude-Opus-4.6', 'anthropic/claude-opus-4-6', 'eu.anthropic.claude-opus-4-6-v1'];
  expect(retired.every(isDeprecatedClaudeOpus46Model)).toBe(true);
  expect(isDeprecatedClaudeOpus46Model('claude-opus-4-6-fast')).toBe(false);
});

test.each([
  ['https://api.anthropic.com/v1', 'Anthropic'],
  ['https://xai.example.com', 'xai.example.com'],
  ['not an address', 'not an address'],
])('%s belongs to %s', (baseUrl, label) => expect(getProviderLabel(baseUrl)).toBe(label));
