import { expect, test } from 'vitest';
import { judgeImport } from './judge-import.ts';

const shared = 'packages/shared/src';
const engines = 'packages/server-core/src';
const renderer = 'apps/desktop/src/renderer';

test.each([
  [`${shared}/agent/base-agent.ts`, '../utils/disk/files.ts', 'values', true],
  [`${shared}/utils/disk/files.ts`, '../../config/paths.ts', 'values', false],
  [`${shared}/config/settings.ts`, './validators/index.ts', 'values', false],
  [`${shared}/config/settings.ts`, '../agent/errors.ts', 'types', false],
  [`${shared}/protocol/sessions.ts`, '../agent/errors.ts', 'types', true],
  [`${shared}/protocol/sessions.ts`, '../config/types.ts', 'values', false],
  [`${shared}/config/settings.test.ts`, '@velto/test-kit/test-home', 'values', true],
  [`${shared}/config/settings.ts`, '@velto/test-kit/test-home', 'values', false],
  [`${shared}/sessions-old/store.ts`, '../utils/disk/files.ts', 'values', false],
  [`${engines}/sessions/records/history.ts`, '../turns/inbox.ts', 'types', false],
  [`${engines}/sessions/lifecycle/lifecycle.ts`, '../turns/inbox.ts', 'values', true],
  [`${engines}/sessions/lifecycle/lifecycle.ts`, '../../tasks/task-runner.ts', 'types', false],
  [`${renderer}/pages/ChatPage.tsx`, '@velto/server-core/sessions/index', 'types', false],
  [`${renderer}/pages/ChatPage.tsx`, '../../transport/channel-map.ts', 'types', true],
  [`${renderer}/pages/ChatPage.tsx`, '../../transport/channel-map.ts', 'values', false],
  [`${renderer}/components/ui/button.tsx`, '@/hooks/use-sessions.ts', 'values', false],
  [`${renderer}/components/flows/FlowInfoPage.tsx`, '../automations/use-automations.ts', 'types', false],
  [`${renderer}/components/flows/FlowInfoPage.tsx`, '../chat/ChatDisplay.tsx', 'values', true],
  [`${renderer}/pages/FlowPage.tsx`, '../components/flows/FlowInfoPage.tsx', 'values', true],
  [`${renderer}/App.tsx`, './playground/mock-api.ts', 'values', false],
  [`${renderer}/App.tsx`, 'react', 'values', true],
] as const)('%s imports %s (%s): %s', (file, source, kind, isAllowed) => {
  expect(judgeImport(file, source, kind) === undefined).toBe(isAllowed);
});
