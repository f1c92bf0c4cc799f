import type { ImageAnswer } from '../types.ts';
import type { Target } from './browser.ts';

export type ServeImage = (url: string) => Promise<ImageAnswer>;

export interface PausedRequest {
  requestId: string;
  frameId: string;
  resourceType: string;
  request: { url: string };
}

type GuardDecision = 'continue' | 'refuse' | 'serve';

/** Only the top document is kept on its origin; what frames inside it show is the page's own business. */
export function decideRequest(
  { frameId, resourceType, request }: PausedRequest,
  page: { targetId: string; origin: string },
  schemes: ReadonlySet<string>,
): GuardDecision {
  const url = URL.parse(request.url);
  if (url && schemes.has(url.protocol.slice(0, -1))) return 'serve';
  if (resourceType !== 'Document' || frameId !== page.targetId) return 'continue';
  return url?.origin === page.origin ? 'continue' : 'refuse';
}

/** Part of the set-up burst of a new target. */
export function watchRequests(target: Target, schemes: Iterable<string>, hasProxyLogin = false): void {
  const images = [...schemes].map((scheme) => ({ urlPattern: `${scheme}:*` }));
  // A proxy's question for the password is told only for requests that stop here. Pages load nothing by plain http.
  const patterns = [{ resourceType: 'Document' }, ...images, ...(hasProxyLogin ? [{ urlPattern: 'https://*' }] : [])];
  target.send('Fetch.enable', { patterns, handleAuthRequests: hasProxyLogin }).catch(() => {});
}

export async function answerRequest(
  target: Target,
  paused: PausedRequest,
  decision: GuardDecision,
  serve?: ServeImage,
) {
  const { requestId } = paused;
  if (decision === 'continue') return target.send('Fetch.continueRequest', { requestId });
  if (decision === 'refuse') return target.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  const answer = await serve?.(paused.request.url).catch(() => null);
  return target.send('Fetch.fulfillRequest', { requestId, ...responseOf(answer ?? null) });
}

function responseOf(answer: ImageAnswer) {
  if (!answer || 'status' in answer) return { responseCode: answer?.status ?? 404, body: '' };
  const responseHeaders = [
    { name: 'Content-Type', value: answer.type },
    { name: 'Cache-Control', value: `max-age=${answer.maxAgeSeconds ?? 0}` },
  ];
  return { responseCode: 200, responseHeaders, body: Buffer.from(answer.data).toString('base64') };
}
