import { MockClient } from './mock-client.ts';
import { MockMessaging } from './mock-messaging.ts';
import { windowAnswers } from './window-answers.ts';

export type { Answers, MockClient } from './mock-client.ts';
export type { MessagingMockState } from './mock-messaging.ts';

/** The gateway of the mock that was installed last. */
export const playgroundMessaging = (): MockMessaging => Reflect.get(globalThis, '__playgroundMessaging');

/** Always takes the place of the page's client API, so that no preview can act on a real server. */
export function installMockClient(scene = ''): MockClient {
  const mock = new MockClient();
  mock.answer(windowAnswers(mock, scene));
  Reflect.set(globalThis, '__playgroundMessaging', new MockMessaging(mock));
  globalThis.desktopAPI = mock.api;
  return mock;
}
