import { MockClient } from './mock-client.ts';
import { windowAnswers } from './window-answers.ts';

export type { Answers, MockClient } from './mock-client.ts';

/** Always takes the place of the page's client API, so that no preview can act on a real server. */
export function installMockClient(scene = ''): MockClient {
  const mock = new MockClient();
  mock.answer(windowAnswers(mock, scene));
  globalThis.desktopAPI = mock.api;
  return mock;
}
