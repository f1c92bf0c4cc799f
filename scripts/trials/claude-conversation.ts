import { makeTestHome } from '@velto/test-kit/test-home';

/** Fifty turns in one session with all that can happen between them, ten times stop and send at once, and a silence. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  home.enter();
  try {
    // Loaded only now, since the configuration folder is fixed at the first import.
    const { converse, stall } = await import('../lib/claude-conversation.ts');
    return [...(await converse(50, 10)), await stall()];
  } finally {
    home.dispose();
  }
}
