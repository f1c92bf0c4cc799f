/** Importing `node:http` reads all its members, and with them loads Node's whole web client, which no start needs. */
export const { createServer: createHttpServer } = process.getBuiltinModule('node:http');
