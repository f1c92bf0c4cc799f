/*
 * Measures how early a starting browser accepts typing, by speaking the DevTools protocol over a
 * bare WebSocket. It polls for the port file, then for the application's page, attaches to that
 * page and sends a different character every few milliseconds until the caller's expression is
 * true. The text in the focused element then shows which key was the first to stay, and the time
 * noted for that key is the answer. All polling shares one deadline.
 */
import { existsSync, readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

const PAUSE_MS = 10;
const PATIENCE_MS = 60_000;
/** Each key types a letter of its own, so the text tells which ones arrived. */
const FIRST_LETTER = 0x4e00;
/**
 * Targets with another address, such as about:blank, are passed over, and the search goes on.
 */
const isOurs = (url: string) => /^(data:|http.*\/index\.html)/.test(url);

type Nothing = undefined | null | false;

interface Answer {
  sessionId?: string;
  targetInfos?: { targetId: string; type: string; url: string }[];
  result?: { value?: unknown };
}

/**
 * Types into a browser that starts, as somebody impatient would, until `isReady` is true in its window. Answers when
 * the first key was pressed that is still there then. Fails when a later one is missing.
 */
export async function firstKeptKey(portFile: string, isReady: string): Promise<number> {
  // Set once, so the 60 seconds cover all the waits together and not each of them.
  const end = performance.now() + PATIENCE_MS;
  // Any falsy result means "look again", so an empty text is retried just like undefined. An error
  // thrown by `look` isn't retried.
  const until = async <T>(look: () => T | Nothing | Promise<T | Nothing>): Promise<T> => {
    while (performance.now() < end) {
      const found = await look();
      if (found) return found;
      await wait(PAUSE_MS);
    }
    throw new Error('Nothing could be typed');
  };
  // The pattern needs the port, a line break and some of the path, so a file that is still being
  // written is read again.
  const address = await until(() => existsSync(portFile) && /^(\d+)\n(.+)/.exec(readFileSync(portFile, 'utf8')));
  await using browser = await connect(`ws://127.0.0.1:${address[1]}${address[2]}`);
  const target = await until(async () => {
    const { targetInfos = [] } = await browser.send('Target.getTargets');
    return targetInfos.find(({ type, url }) => type === 'page' && isOurs(url));
  });
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId: target.targetId, flatten: true });
  const read = async (expression: string) =>
    (await browser.send('Runtime.evaluate', { expression }, sessionId)).result?.value;

  // The index is the key's number: the third key has index 2 and types U+4E02, so a character
  // leads back to its time.
  const pressed: number[] = [];
  // The timer doesn't wait for answers, so keys go on at their pace while the page is too busy to
  // reply.
  const typing = setInterval(() => {
    const text = String.fromCharCode(FIRST_LETTER + pressed.length);
    pressed.push(performance.now());
    browser.send('Input.dispatchKeyEvent', { type: 'char', text }, sessionId).catch(() => {});
  }, PAUSE_MS);
  try {
    await until(() => read(isReady));
  } finally {
    clearInterval(typing);
  }
  // Keys may still be on their way when the typing stops; the text is complete enough to count
  // once the last one shows.
  const last = String.fromCharCode(FIRST_LETTER + pressed.length - 1);
  const text = await until(async () => {
    const shown = String(await read('document.activeElement.value ?? document.activeElement.innerText'));
    return shown.includes(last) && shown.trim();
  });
  // With 50 keys pressed and a text that begins with U+4E0A, `first` is 10 and 40 characters must
  // be there. With 39 a later key was lost, and this throws.
  const first = text.charCodeAt(0) - FIRST_LETTER;
  if (text.length !== pressed.length - first)
    throw new Error(`Of ${pressed.length - first} keys ${text.length} stayed`);
  return pressed[first]!;
}

async function connect(url: string) {
  const socket = new WebSocket(url);
  const waiting = new Map<number, (answer: Answer) => void>();
  let lastId = 0;
  // Events carry no id and find nobody waiting. A refused command has no `result` and resolves as
  // an empty object, so `until` just asks again.
  socket.addEventListener('message', ({ data }) => {
    const { id, result = {} } = JSON.parse(String(data)) as { id: number; result?: Answer };
    waiting.get(id)?.(result);
    waiting.delete(id);
  });
  await new Promise((resolve, reject) => {
    socket.addEventListener('open', resolve);
    socket.addEventListener('error', reject);
  });
  return {
    send(method: string, params: object = {}, sessionId?: string): Promise<Answer> {
      const id = ++lastId;
      socket.send(JSON.stringify({ id, method, params, sessionId }));
      // Registering after the send is early enough, since no message event can run before this
      // code has returned.
      return new Promise((resolve) => waiting.set(id, resolve));
    },
    [Symbol.asyncDispose]: async () => socket.close(),
  };
}
