import type { SessionHeader, StoredMessage } from '../types.ts';

/** One file of a folder, in a form that can travel. */
export interface BundleFile {
  /** Below the collected folder, with "/" on every system. */
  relativePath: string;
  contentBase64: string;
  size: number;
}

/** Where an import that continues the exported conversation forks it. */
interface BundleBranchInfo {
  sdkSessionId: string;
  sdkTurnId?: string;
  sdkCwd?: string;
}

/** A whole session as one value, to be restored in another workspace or on another server. */
export interface SessionBundle {
  version: 1;
  session: {
    /** As stored, with its portable paths. */
    header: SessionHeader;
    messages: StoredMessage[];
  };
  files: BundleFile[];
  branchInfo?: BundleBranchInfo;
}
