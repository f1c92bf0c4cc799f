type OfWorkspace<R> = (workspaceId: string) => R;
type OfCanvas<R> = (workspaceId: string, canvasId: string) => R;
type OfBlock<R> = (workspaceId: string, canvasId: string, blockId: string) => R;

export interface CanvasContract {
  'air:listCanvases': OfWorkspace<unknown[]>;
  'air:listBinnedCanvases': OfWorkspace<unknown[]>;
  'air:getCanvas': OfCanvas<unknown>;
  'air:createCanvas': (workspaceId: string, name: string) => unknown;
  'air:saveCanvas': (workspaceId: string, canvasId: string, canvas: object) => unknown;
  'air:renameCanvas': (workspaceId: string, canvasId: string, name: string) => unknown;
  'air:setCanvasIcon': (workspaceId: string, canvasId: string, icon: string | null) => unknown;
  'air:setCanvasBinned': (workspaceId: string, canvasId: string, binned: boolean) => unknown;
  'air:destroyCanvas': OfCanvas<void>;
  /** Answers how many blocks moved. */
  'air:moveCanvasContents': (workspaceId: string, fromId: string, toId: string) => number;
  'air:moveBlocksToCanvas': (workspaceId: string, fromId: string, toId: string, blockIds: string[]) => number;

  /** Answers at once; the run goes on and is told by `onAirBlockUpdated`. */
  'air:runBlock': OfBlock<unknown>;
  'air:warmBlock': OfBlock<void>;
  'air:cancelBlock': OfBlock<unknown>;
  /** Answers after the whole run, however long it takes. */
  'air:runGroup': (workspaceId: string, canvasId: string, blockIds: string[]) => { ran: unknown; failed: unknown };
  'air:fanOutBlock': OfBlock<{ ids: string[] }>;
  'air:critiqueBlock': OfBlock<{ id: string }>;
  'air:runCode': (
    workspaceId: string,
    canvasId: string,
    blockId: string,
    language: string,
    source: string,
  ) => { output?: string; error?: string; ms: number };
  'air:restoreBlockVersion': (workspaceId: string, canvasId: string, blockId: string, version: object) => unknown;
  'air:copyBlockOutput': (workspaceId: string, canvasId: string, fromBlockId: string, toBlockId: string) => boolean;
  'air:readBlockOutput': OfBlock<unknown>;
  'air:readBlockHistory': OfBlock<unknown>;
  'air:readRunLog': OfCanvas<unknown>;
  'air:getLiveOutput': OfBlock<string | null | undefined>;
  'air:getActiveNodes': () => unknown[];
  'air:crystallise': (
    workspaceId: string,
    canvasId: string,
    request: { blockId: string; name: string; role: string; icon?: string },
  ) => unknown;

  /** Answers the assistant's session id. */
  'air:askAssistant': (workspaceId: string, canvasId: string, prompt: string) => string;
  'air:readAssistant': (sessionId: string) => string;
  'air:readAssistantMade': (sessionId: string) => unknown[];
  'air:readAssistantTurns': OfCanvas<unknown>;

  'air:listCanvasAssets': OfCanvas<unknown[]>;
  /** This and the two below answer the list after the change. */
  'air:uploadCanvasAsset': (
    workspaceId: string,
    canvasId: string,
    asset: { filename: string; relativePath?: string; base64?: string; text?: string; sourcePath?: string },
  ) => unknown[];
  'air:deleteCanvasAsset': (workspaceId: string, canvasId: string, relativePath: string) => unknown[];
  'air:deleteCanvasAssetFolder': (workspaceId: string, canvasId: string, topFolder: string) => unknown[];

  'colleagues:list': OfWorkspace<unknown[]>;
  'colleagues:get': (workspaceId: string, id: string) => unknown;
  'colleagues:create': (workspaceId: string, request: object) => unknown;
  'colleagues:update': (workspaceId: string, id: string, patch: object) => unknown;
  'colleagues:delete': (workspaceId: string, id: string) => void;
  'colleagues:setAvatar': (workspaceId: string, id: string, path: string) => unknown;
  'colleagues:startChat': (workspaceId: string, id: string) => { sessionId: string };
}
