import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { jsonSchemaValidator } from '@modelcontextprotocol/sdk/validation/types.js';

/** By itself the library compiles a server's own schemas and holds its results against them. */
const TRUSTING: jsonSchemaValidator = {
  getValidator: () => (input) => ({ valid: true, data: input as never, errorMessage: undefined }),
};

/** One pattern of a foreign schema can take for ever to match, on the thread that answers all windows. */
export const createSdkClient = (name: string): Client =>
  new Client({ name, version: '1.0.0' }, { jsonSchemaValidator: TRUSTING });
