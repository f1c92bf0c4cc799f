/*
 * Answers the automation calls from a copy of the sample config, and announces each change so that
 * listeners can load the list again.
 */
import { mockConfig, mockLastRuns } from '../samples/automations.ts';
import type { MockClient } from './mock-client.ts';

/** A file of automations that can be changed, for as long as the entry is shown. */
export function answerAutomations(mock: MockClient, isEmpty: boolean): void {
  const automations: Record<string, object[]> = isEmpty ? {} : { ...mockConfig.automations };
  // The callback returns what stands in for the matcher: one item edits, two duplicate, none
  // deletes. With index 1 of [a, b, c], returning [b, d] gives [a, b, d, c]. New arrays are built,
  // so the sample's own stay as they were.
  const replace = async (event: string, index: number, by: (matcher: object) => object[]) => {
    const matchers = automations[event] ?? [];
    automations[event] = matchers.flatMap((matcher, at) => (at === index ? by(matcher) : [matcher]));
    mock.push('onAutomationsChanged');
  };
  mock.answer({
    getAutomations: async () => ({ automations: { ...automations } }),
    getAutomationLastExecuted: async () => mockLastRuns,
    getEntityFolders: async () => [],
    setAutomationEnabled: (_, event, index, enabled) => replace(event, index, (matcher) => [{ ...matcher, enabled }]),
    renameAutomation: (_, event, index, name) => replace(event, index, (matcher) => [{ ...matcher, name }]),
    duplicateAutomation: (_, event, index) =>
      replace(event, index, (matcher) => [matcher, { ...matcher, id: crypto.randomUUID() }]),
    deleteAutomation: (_, event, index) => replace(event, index, () => []),
    testAutomation: async () => ({ actions: [] }),
  });
}
