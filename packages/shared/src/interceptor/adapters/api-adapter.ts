import type { JsonObject } from '../metadata-fields.ts';

/** One kind of model API: where its requests keep tools and calls, and how its answers stream. */
export interface ApiAdapter {
  name: 'anthropic' | 'openai' | 'openai-responses';
  shouldIntercept(url: string): boolean;
  /** These two change the body in place. */
  addMetadataToTools(body: JsonObject): JsonObject;
  injectMetadataIntoHistory(body: JsonObject): JsonObject;
  /** Throws a `MalformedBodyError` for a body that the API would refuse. */
  validateOutgoingBody?(body: JsonObject): void;
  createSseProcessor(): TransformStream<Uint8Array, Uint8Array>;
  stripsSseMetadata: boolean;
  modifyRequest?(url: string, options: RequestInit, body: JsonObject): { options: RequestInit; body: JsonObject };
}
