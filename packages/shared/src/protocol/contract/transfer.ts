export interface TransferRequest {
  totalBytes: number;
  chunkCount: number;
  /** The channel whose handler gets the payload. */
  channel: string;
  /** Its arguments, with null where the payload belongs. */
  args: unknown[];
  largeArgIndex: number;
  checksum?: string;
}

/** How an argument that is too large for one message travels. */
export interface TransferContract {
  'transfer:start': (request: TransferRequest) => { transferId: string };
  'transfer:chunk': (chunk: { transferId: string; index: number; data: string }) => { received: number };
  /** Answers what the handler of the transfer's channel answers. */
  'transfer:commit': (transfer: { transferId: string }) => unknown;
  'transfer:abort': (transfer: { transferId: string }) => { aborted: boolean };
}
