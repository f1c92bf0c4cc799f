/** One node of a session folder's tree. */
export interface SessionFile {
  name: string;
  path: string;
  type: 'file' | 'directory';
  size?: number;
  /** Of directories only; never empty. */
  children?: SessionFile[];
}

/** A file of any session of a workspace. */
export interface WorkspaceFile {
  name: string;
  path: string;
  size: number;
  mtime?: number;
  sessionId: string;
  sessionTitle?: string;
  origin: 'upload' | 'generated';
  /** The first folder inside the session folder, or "other". */
  category: string;
}

/** A picture of a browser pane, taken during a session. */
export interface SessionScreenshot {
  path: string;
  filename: string;
  takenAt: number;
}

interface SessionSearchMatch {
  sessionId: string;
  /** Counted from 1 in the session file. */
  lineNumber: number;
  snippet: string;
  matchText: string;
}

export interface SessionSearchResult {
  sessionId: string;
  matchCount: number;
  matches: SessionSearchMatch[];
}
